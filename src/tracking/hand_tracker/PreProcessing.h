// What happens to every camera frame, in place, before anybody looks at it.
#pragma once

#include <memory>
#include <opencv2/core/mat.hpp>

#include "calibration/Calibration.h"
#include "data/ImageFrame.h"
#include "data/MaskConfig.h"

namespace zell {

// The hand tracker owns the operations and guards them.
class IPreProcessingOperation {
 public:
  explicit IPreProcessingOperation(bool enabled = true) : enabled(enabled) {}
  virtual ~IPreProcessingOperation() = default;

  virtual void apply(ImageFrame& frame) = 0;

  bool enabled;
};

// Turns the whole stack by 180 degrees, so that the cameras change places, too.
class Reorient : public IPreProcessingOperation {
 public:
  using IPreProcessingOperation::IPreProcessingOperation;
  void apply(ImageFrame& frame) override;
};

// Lets the two cameras change places without turning their images.
class ImageSwap : public IPreProcessingOperation {
 public:
  using IPreProcessingOperation::IPreProcessingOperation;
  void apply(ImageFrame& frame) override;
};

// Paints the edges of every camera's image grey. Changes nothing before it is configured.
class ImageMask : public IPreProcessingOperation {
 public:
  // The calibration may be empty; it tells which cameras are mounted on their side.
  void configure(const MaskConfig& config, std::shared_ptr<const Calibration> calibration);
  void apply(ImageFrame& frame) override;

 private:
  void build(cv::Size size, int cameras);
  cv::Mat camera_mask(cv::Size size, uint32_t camera) const;

  MaskConfig config_;
  std::shared_ptr<const Calibration> calibration_;
  cv::Mat keep_;   // 255 where the image stays; of the last frame's size, empty until there is one
  cv::Mat paint_;  // the grey level everywhere else
};

// Follows the image without its noise. The frames themselves stay as they are.
class NoiseCorrection : public IPreProcessingOperation {
 public:
  void apply(ImageFrame& frame) override;

 private:
  cv::Mat reference_;
};

}  // namespace zell
