// The place for an estimator of the head's pose. This system has none.
#pragma once

#include <memory>
#include <optional>

#include "cameras/capture/CaptureDevice.h"
#include "data/FrameInfo.h"
#include "data/HeadPose.h"
#include "data/ImageFrame.h"
#include "foundation/system/UIThreadRegistry.h"

namespace zell {

class HeadPoseEstimator {
 public:
  virtual ~HeadPoseEstimator() = default;
  virtual std::optional<HeadPose> estimate(const FrameInfo& info, const std::shared_ptr<const ImageFrame>& frame) = 0;
};

inline std::shared_ptr<HeadPoseEstimator> makeHeadPoseEstimator(const std::shared_ptr<CaptureDevice>&,
                                                                UIThreadRegistry&) {
  return nullptr;
}

}  // namespace zell
