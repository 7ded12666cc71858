// The model of a development rig whose lenses are described by a distortion grid.
#pragma once

#include "calibration/Calibration.h"

namespace kr {

// This system reads no distortion grids. What remains is where the cameras stand.
class ForwardDistortionGrid : public zell::Calibration {
 public:
  ForwardDistortionGrid(const zell::JsonValue& json, float width, float height);  // always throws "not supported"
  // The poses have translations in metres.
  explicit ForwardDistortionGrid(std::vector<zell::Matrix4f> poses,
                                 std::optional<zell::Matrix4f> legacy_transform = std::nullopt);

  std::vector<float> as_vector() const override { return {}; }
  std::string type_name() const override { return "borrak"; }
  int32_t type_id() const override { return 4; }
  std::string pretty_print() const override { return {}; }
  zell::JsonValue to_json() const override { return {}; }
  std::vector<float> get_distortion_coefficients(uint32_t) const override { return {}; }
  std::vector<float> get_camera_matrix(uint32_t) const override { return {}; }
  zell::Matrix4f get_extrinsic_matrix(uint32_t camera) const override;
  cv::Point2f PixelToRectilinear(cv::Point2f pixel, uint32_t camera) const override;
  cv::Point2f RectilinearToPixel(cv::Point2f ray, uint32_t camera) const override;
  zell::Matrix4f get_scale_offset_matrix(uint32_t camera) const override;
  int64_t get_baseline_um() const override;
  void Rotate180(const std::optional<Eigen::Vector4f>& image_offsets) override;
  zell::CalibrationBinary to_binary() const override;
  bool uses_legacy_image_order() const override { return false; }
  int32_t get_camera_rotation(uint32_t) const override { return 0; }
  int32_t get_native_origin() const override { return zell::OriginCamZero; }
  std::optional<zell::Matrix4f> get_transform_to_origin(int32_t origin) const override;
  void set_extrinsic_matrices(const std::vector<zell::Matrix4f>& poses) override;
  std::vector<zell::ExtrinsicTensorUpdate> get_extrinsic_matrices() const override { return {}; }

 private:
  std::vector<zell::Matrix4f> poses_;
  std::optional<zell::Matrix4f> legacy_transform_;
};

}  // namespace kr
