// What the system knows of a stereo camera's optics, whatever the mathematical model behind it.
#pragma once

#include <Eigen/Core>
#include <cstdint>
#include <exception>
#include <opencv2/core/types.hpp>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "data/Matrix4f.h"
#include "foundation/json/JsonValue.h"

namespace zell {

// Frames in which a calibration can express itself. The protocol uses the same values.
enum CoordinateOrigin : int32_t {
  OriginZellLegacy = 0,  // millimetres, midway between the cameras
  OriginCamZero = 1      // the frame of camera 0
};

// The binary form, from which the client library rebuilds a calibration. A model fills the blob or the two lists.
struct CalibrationBinary {
  int32_t type_id = 0;
  bool has_blob = false;
  std::vector<uint8_t> blob;
  std::vector<float> left, right;
};

// A camera's pose as a 3x4 matrix row by row, and where it goes in the flat tensor of as_vector.
using ExtrinsicTensorUpdate = std::pair<std::vector<float>, int64_t>;

// A calibration is made by its builder, which alone calls the two mutating operations, and is then shared as a
// pointer to const and read from any thread. Camera 0 is the left one. A pixel point is in pixels of one camera's
// image; a rectilinear point is a ray's direction (x/z, y/z).
class Calibration {
 public:
  virtual ~Calibration() = default;

  virtual std::vector<float> as_vector() const = 0;  // the tensor that the network reads
  virtual std::string type_name() const = 0;
  virtual int32_t type_id() const = 0;
  virtual std::string pretty_print() const = 0;
  virtual JsonValue to_json() const = 0;
  virtual std::vector<float> get_distortion_coefficients(uint32_t camera) const = 0;
  virtual std::vector<float> get_camera_matrix(uint32_t camera) const = 0;  // 3x3, row by row
  virtual Matrix4f get_extrinsic_matrix(uint32_t camera) const = 0;
  virtual cv::Point2f PixelToRectilinear(cv::Point2f pixel, uint32_t camera) const = 0;
  virtual cv::Point2f RectilinearToPixel(cv::Point2f ray, uint32_t camera) const = 0;
  // Turns rectilinear coordinates in [-4, 4] into pixel positions of an image of the calibration's size.
  virtual Matrix4f get_scale_offset_matrix(uint32_t camera) const = 0;
  virtual int64_t get_baseline_um() const = 0;
  // Turns the calibration into that of the same device upside down. Builders only.
  virtual void Rotate180(const std::optional<Eigen::Vector4f>& image_offsets) = 0;
  virtual CalibrationBinary to_binary() const = 0;
  virtual bool uses_legacy_image_order() const = 0;
  virtual int32_t get_camera_rotation(uint32_t camera) const = 0;  // quarter turns: 0 none, 1 or 2
  virtual int32_t get_native_origin() const = 0;
  virtual std::optional<Matrix4f> get_transform_to_origin(int32_t origin) const = 0;
  virtual void set_extrinsic_matrices(const std::vector<Matrix4f>& poses) = 0;  // builders only
  virtual std::vector<ExtrinsicTensorUpdate> get_extrinsic_matrices() const = 0;
};

}  // namespace zell

// A device calibration block that cannot be used. The message is a static text.
class calibration_exception : public std::exception {
 public:
  explicit calibration_exception(const char* message) : message_(message) {}
  const char* what() const noexcept override { return message_; }

 private:
  const char* message_;
};
