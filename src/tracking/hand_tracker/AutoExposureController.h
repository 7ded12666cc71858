// Keeps the hands and the image at an even brightness.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <vector>

#include "cameras/capture/CaptureDevice.h"
#include "data/ImageFrame.h"
#include "foundation/json/JsonValue.h"
#include "tracking/execution/Tensor.h"

namespace zell {

// Gets the change of exposure relative to now: 0 keeps it.
using ExposureCallback = std::function<void(float)>;

class AutoExposureController {
 public:
  AutoExposureController(const std::shared_ptr<CaptureDevice>& device, ExposureCallback callback)
      : device_(device), callback_(std::move(callback)) {}
  virtual ~AutoExposureController() = default;

  // The patches are float images around the hands, with values from 0 to 255. True when the callback was called.
  virtual bool update(const ImageFrame& frame, const std::vector<Tensor>& patches, int64_t frame_id) = 0;

 protected:
  std::weak_ptr<CaptureDevice> device_;  // which may go before the tracker does
  ExposureCallback callback_;
};

// Compares the bright parts of the image and of the patches with a goal, in the light that reached the sensor.
// Settings: "run_interval" in frames (-1 is every one), "goal_radiance", and the percentiles that count as bright:
// "patch_intensity_percentile" and "image_intensity_percentile" or, in HMD mode, "hmd_image_intensity_percentile".
class RadianceRatioAutoExposureController : public AutoExposureController {
 public:
  RadianceRatioAutoExposureController(const std::shared_ptr<CaptureDevice>& device, ExposureCallback callback,
                                      const JsonValue& settings, bool is_hmd);

  bool update(const ImageFrame& frame, const std::vector<Tensor>& patches, int64_t frame_id) override;

 private:
  bool is_due(int64_t frame_id) const;
  uint8_t image_level(const cv::Mat& image) const;
  uint8_t patch_level(const Tensor& patch) const;
  float GetGammaCorrectedIntensity(uint8_t level) const;

  int64_t run_interval_;
  float goal_;  // gamma-corrected
  float patch_percentile_, image_percentile_;
};

}  // namespace zell
