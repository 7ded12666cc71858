#include "server/control_server/ImageScale.h"

#include <algorithm>
#include <opencv2/imgproc.hpp>

namespace {

float factor_for(const cv::Mat& image) {
  const float wanted = 200.0f / static_cast<float>(std::max(image.rows, image.cols / 2));
  for (const float step : {1.0f, 0.5f, 0.25f, 0.125f, 0.0625f}) {
    if (wanted >= step) return step;
  }
  return wanted;
}

}  // namespace

void ImageScale::SetEnabled(bool enabled) {
  const zell::MutexLock lock(mutex_);
  enabled_ = enabled;
  if (!enabled) factor_ = 1;
}

float ImageScale::factor() const {
  const zell::MutexLock lock(mutex_);
  return factor_;
}

cv::Mat ImageScale::Apply(const cv::Mat& image) {
  float factor;
  {
    const zell::MutexLock lock(mutex_);
    if (!enabled_) return image;
    factor = factor_ = factor_for(image);
  }
  const auto scaled = [factor](int side) { return std::max(1, static_cast<int>(static_cast<float>(side) * factor)); };
  cv::Mat small;
  cv::resize(image, small, cv::Size(scaled(image.cols), scaled(image.rows)), 0, 0, cv::INTER_LINEAR);
  return small;
}
