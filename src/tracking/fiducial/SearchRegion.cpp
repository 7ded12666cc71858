/*
 * Keeps the rectangle that searches are cut down to, led by one marker at a time.
 */
#include "tracking/fiducial/SearchRegion.h"

#include <algorithm>

namespace kr::fiducial {
namespace {

// The part of the image that `scale` gives, moved to the centre as far as the image allows.
cv::Rect region_around(cv::Point2d centre, float scale, cv::Size image) {
  // A 640x480 image at 0.5 gives 320x240; around (100, 240) the left edge would be -60 and is held
  // at 0.
  const int width = static_cast<int>(static_cast<float>(image.width) * scale);
  const int height = static_cast<int>(static_cast<float>(image.height) * scale);
  return {std::clamp(static_cast<int>(centre.x) - width / 2, 0, image.width - width),
          std::clamp(static_cast<int>(centre.y) - height / 2, 0, image.height - height), width, height};
}

}  // namespace

std::optional<cv::Rect> SearchRegion::within(cv::Size image) const {
  if (!roi_) return std::nullopt;
  // roi_ may stem from an image of another size, so it is cut to this one.
  const cv::Rect region = *roi_ & cv::Rect({0, 0}, image);
  return region.empty() ? std::nullopt : std::optional(region);
}

void SearchRegion::found(int32_t id, cv::Point2d centre, cv::Size image) {
  // With no marker tracked, value_or(id) equals id, so the first one is taken and others are
  // ignored.
  if (!settings_.roi_optimisation || tracked_id_.value_or(id) != id) return;
  roi_ = region_around(centre, settings_.roi_scale, image);
  tracked_id_ = id;
}

void SearchRegion::found_nothing(cv::Size image) {
  tracked_id_.reset();
  roi_.reset();
  if (settings_.default_roi_enabled)
    roi_ = region_around({image.width * 0.5, image.height * 0.5}, settings_.default_roi_scale, image);
}

}  // namespace kr::fiducial
