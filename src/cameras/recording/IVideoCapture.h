// Where a fake camera gets its frames from.
#pragma once

#include <cstdint>
#include <memory>
#include <opencv2/core/mat.hpp>

#include "calibration/Calibration.h"
#include "data/Matrix4f.h"
#include "data/Size.h"

namespace zell::fake {

// Which frames of a recording were taken with the illumination on.
enum class IlluminationPattern : int32_t { AllLit = 0, NoneLit = 1, Alternating = 2 };

// A recording that is played frame by frame. It is complete after construction. It has no lock: its owner, the fake
// capture device, makes one call at a time.
class IVideoCapture {
 public:
  virtual ~IVideoCapture() = default;

  virtual uint64_t timestamp() const = 0;  // microseconds, reached by the last read
  virtual double fps() const = 0;          // of the playback
  virtual double recorded_fps() const = 0;
  virtual bool set_fps(double fps) = 0;     // false when the rate is refused
  virtual Size frame_size() const = 0;      // of the stacked image
  virtual uint8_t image_count() const = 0;  // cameras per frame
  // Delivers the next frame in pixels that nobody else holds, camera 0 on top. False at the end of the recording.
  virtual bool read(cv::Mat& image, bool& illuminated) = 0;
  virtual std::shared_ptr<const Calibration> calibration() const = 0;
  virtual IlluminationPattern illumination_pattern() const = 0;
  virtual Matrix4f head_pose() const = 0;  // throws std::logic_error when the format records none
};

}  // namespace zell::fake
