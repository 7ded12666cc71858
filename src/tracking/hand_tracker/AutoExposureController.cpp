/*
 * Measures how bright the image and the hand patches are and tells a callback by what fraction to
 * change the exposure. On a frame that is due, update() finds the level of the bright pixels in
 * the image and in each patch and goes on with the highest. That level passes through the device's
 * gamma correction, as the goal did in the constructor, so that the two can be divided. The device
 * is held weakly and locked anew for each measurement.
 */
#include "tracking/hand_tracker/AutoExposureController.h"

#include <algorithm>
#include <array>
#include <cmath>

#include "foundation/json/SaturatingCast.h"
#include "foundation/log/Logger.h"

namespace zell {
namespace {

float number(const JsonValue& settings, const char* key, float default_value) {
  const JsonValue* value = settings.Find(key);
  return value ? value->AsFloat() : default_value;
}

}  // namespace

// The device must not be null here, since the goal is corrected through it at once.
RadianceRatioAutoExposureController::RadianceRatioAutoExposureController(const std::shared_ptr<CaptureDevice>& device,
                                                                         ExposureCallback callback,
                                                                         const JsonValue& settings, bool is_hmd)
    : AutoExposureController(device, std::move(callback)),
      run_interval_(settings.Find("run_interval") ? settings.Get("run_interval").AsInt64() : 3),
      goal_(device->gamma_correct(number(settings, "goal_radiance", 0.8f))),
      patch_percentile_(number(settings, "patch_intensity_percentile", 0.85f)),
      image_percentile_(is_hmd ? number(settings, "hmd_image_intensity_percentile", 0.8f)
                               : number(settings, "image_intensity_percentile", 0.995f)) {}

bool RadianceRatioAutoExposureController::update(const ImageFrame& frame, const std::vector<Tensor>& patches,
                                                 int64_t frame_id) {
  if (!is_due(frame_id)) return false;
  uint8_t level = image_level(frame.image());
  for (const Tensor& patch : patches) level = std::max(level, patch_level(patch));

  const float ratio = goal_ / GetGammaCorrectedIntensity(level);
  // Small differences change nothing, large ones are approached step by step.
  const float factor = 0.91f * ratio > 1 ? std::sqrt(0.91f * ratio) : 1.1f * ratio >= 1 ? 1 : std::sqrt(1.1f * ratio);
  // The callback gets the factor less 1. A ratio of 4 gives sqrt(3.64), about 1.91, so +0.91; a
  // ratio of 0.25 gives sqrt(0.275), about 0.52, so -0.48. Ratios between about 0.91 and 1.10 give
  // 0, and so does a factor that is infinite or NaN.
  callback_(std::isfinite(factor) ? factor - 1 : 0);
  return true;
}

bool RadianceRatioAutoExposureController::is_due(int64_t frame_id) const {
  // An interval of 0 means frame 0 alone, and testing it first keeps the modulo below from
  // dividing by zero. An interval of 3 takes frames 0, 3, 6 and so on.
  if (run_interval_ == 0) return frame_id == 0;
  return run_interval_ == -1 || frame_id % run_interval_ == 0;
}

// Looks at one pixel in sixteen.
uint8_t RadianceRatioAutoExposureController::image_level(const cv::Mat& image) const {
  const double samples = static_cast<double>(image.total() / 16);
  // How many of the brightest samples to pass over: 640 by 480 pixels give 19200 samples, and a
  // percentile of 0.995 wants about 96 of them.
  const auto wanted = SaturatingCast<int32_t>(samples * std::clamp(1.0 - image_percentile_, 0.0, 1.0));
  // A percentile of 1 or a tiny image wants no sample, and the level then counts as full white.
  if (wanted <= 0) return 255;

  std::array<int32_t, 256> histogram{};
  for (int y = 0; y < image.rows; y += 4) {
    const uint8_t* row = image.ptr(y);
    for (int x = 0; x < image.cols; x += 4) ++histogram[row[x]];
  }
  int level = 255;
  // Walks down from white until enough samples are counted. The level drops after each addition,
  // so 96 wanted and 100 samples at 200 end at 199. The result is never below 1.
  for (int32_t sum = 0; sum < wanted && level > 1; --level) sum += histogram[level];
  return static_cast<uint8_t>(level);
}

// The brightest of the channels, each in the middle of its image.
uint8_t RadianceRatioAutoExposureController::patch_level(const Tensor& patch) const {
  // Expects batch, height, width and channels, and reads the first of the batch. Other patches
  // give 0, which can't win in update(), as image_level() gives at least 1.
  if (patch.shape.size() < 4 || !patch.holds_floats(1)) return 0;
  const int32_t height = patch.shape[1], width = patch.shape[2], channels = patch.shape[3];
  const int32_t rows = height / 2, columns = width / 2;
  if (rows <= 0 || columns <= 0) return 0;
  const auto* values = static_cast<const float*>(patch.data);

  std::vector<uint8_t> centre(static_cast<size_t>(rows) * columns);
  const auto rank = SaturatingCast<int64_t>(static_cast<float>(centre.size()) * patch_percentile_);
  // The clamp keeps a percentile of 1 off the end iterator. A 64 by 64 patch has a centre of 1024
  // values, and 0.85 selects index 870.
  const auto selected = centre.begin() + std::clamp<int64_t>(rank, 0, static_cast<int64_t>(centre.size()) - 1);
  uint8_t brightest = 0;
  for (int32_t channel = 0; channel < channels; ++channel) {
    auto out = centre.begin();
    for (int32_t y = height / 4; y < height / 4 + rows; ++y)
      for (int32_t x = width / 4; x < width / 4 + columns; ++x)
        *out++ = SaturatingCast<uint8_t>(values[(static_cast<size_t>(y) * width + x) * channels + channel]);
    // Reorders centre, which the next channel fills again from the start; selected stays valid
    // because the size doesn't change.
    std::nth_element(centre.begin(), selected, centre.end());
    brightest = std::max(brightest, *selected);
  }
  return brightest;
}

float RadianceRatioAutoExposureController::GetGammaCorrectedIntensity(uint8_t level) const {
  const auto intensity = static_cast<float>(level / 255.0);
  if (const auto device = device_.lock()) return device->gamma_correct(intensity);
  ZELL_LOG(console, error, "Could not get lock on capture device");
  return intensity;
}

}  // namespace zell
