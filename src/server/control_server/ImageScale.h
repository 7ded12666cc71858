#pragma once

#include <opencv2/core/mat.hpp>

#include "foundation/threads/Mutex.h"

// Shrinks streamed images, so that the larger of their height and half their width is at most 200 pixels. Control
// requests switch it while tracking threads scale.
class ImageScale {
 public:
  void SetEnabled(bool enabled);  // switching off sets the factor back to 1
  float factor() const;           // of the last scaled image

  // The image itself while scaling is off.
  cv::Mat Apply(const cv::Mat& image);

 private:
  mutable zell::Mutex mutex_;
  bool enabled_ ZELL_GUARDED_BY(mutex_) = false;
  float factor_ ZELL_GUARDED_BY(mutex_) = 1;  // 1 while scaling is off
};
