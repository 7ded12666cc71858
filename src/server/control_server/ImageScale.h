#pragma once

#include <mutex>
#include <opencv2/core/mat.hpp>

// Shrinks streamed images, so that the larger of their height and half their width is at most 200 pixels. Control
// requests switch it while tracking threads scale.
class ImageScale {
 public:
  void SetEnabled(bool enabled);  // switching off sets the factor back to 1
  float factor() const;           // of the last scaled image

  // The image itself while scaling is off.
  cv::Mat Apply(const cv::Mat& image);

 private:
  mutable std::mutex mutex_;
  bool enabled_ = false;  // guarded by mutex_
  float factor_ = 1;      // guarded by mutex_; 1 while scaling is off
};
