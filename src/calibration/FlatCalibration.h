// The model of images that arrive already rectified: a list of numbers for the network and the name of their format.
#pragma once

#include <span>

#include "calibration/Calibration.h"

namespace zell {

// There is no lens to describe, so pixels and rays map to NaN and all matrices are the identity.
class FlatCalibration : public Calibration {
 public:
  explicit FlatCalibration(const JsonValue& json);
  FlatCalibration(std::vector<float> data, std::string format);
  // Reads the blob of to_binary; throws when it is shorter than it claims.
  static FlatCalibration FromBinary(std::span<const uint8_t> blob);

  std::vector<float> as_vector() const override { return data_; }
  std::string type_name() const override { return format_; }
  int32_t type_id() const override { return 2; }
  std::string pretty_print() const override;
  JsonValue to_json() const override;
  std::vector<float> get_distortion_coefficients(uint32_t camera) const override;
  std::vector<float> get_camera_matrix(uint32_t camera) const override;
  Matrix4f get_extrinsic_matrix(uint32_t camera) const override;
  cv::Point2f PixelToRectilinear(cv::Point2f pixel, uint32_t camera) const override;
  cv::Point2f RectilinearToPixel(cv::Point2f ray, uint32_t camera) const override;
  Matrix4f get_scale_offset_matrix(uint32_t camera) const override;
  int64_t get_baseline_um() const override;
  void Rotate180(const std::optional<Eigen::Vector4f>& image_offsets) override;
  CalibrationBinary to_binary() const override;
  bool uses_legacy_image_order() const override { return true; }
  int32_t get_camera_rotation(uint32_t) const override { return 0; }
  int32_t get_native_origin() const override { return OriginZellLegacy; }
  std::optional<Matrix4f> get_transform_to_origin(int32_t origin) const override;
  void set_extrinsic_matrices(const std::vector<Matrix4f>& poses) override;
  std::vector<ExtrinsicTensorUpdate> get_extrinsic_matrices() const override { return {}; }

 private:
  std::vector<float> data_;  // the second value is the baseline in millimetres
  std::string format_;
};

}  // namespace zell
