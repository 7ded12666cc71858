// The part of the image in which markers are looked for.
#pragma once

#include <cstdint>
#include <opencv2/core/types.hpp>
#include <optional>

#include "tracking/fiducial/TrackerSettings.h"

namespace kr::fiducial {

// Starts as the whole image. It moves with the first marker found, if the settings want that, until a frame without
// any marker puts it back to the middle or to the whole image.
class SearchRegion {
 public:
  explicit SearchRegion(const TrackerSettings& settings) : settings_(settings) {}

  // Within an image of that size; nothing for the whole image.
  std::optional<cv::Rect> within(cv::Size image) const;

  void found(int32_t id, cv::Point2d centre, cv::Size image);
  void found_nothing(cv::Size image);

 private:
  const TrackerSettings& settings_;
  std::optional<cv::Rect> roi_;
  std::optional<int32_t> tracked_id_;  // the marker that roi_ follows
};

}  // namespace kr::fiducial
