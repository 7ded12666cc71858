// The model of stereo devices that OpenCV's fisheye camera model describes.
#pragma once

#include <span>

#include "calibration/Calibration.h"
#include "calibration/FisheyeUndistortionModel.h"

namespace zell {

// Never changes after construction. Every camera index but 0 means the right camera.
class FisheyeCalibration : public Calibration {
 public:
  using Camera = FisheyeCamera;
  // The complete description of the pair: JSON, lists and text are all written from it, and the
  // undistortion model is built from its cameras.
  struct Rig {
    float baseline = 0;  // millimetres
    Camera left, right;
  };

  FisheyeCalibration(const JsonValue& json, uint32_t width, uint32_t height);
  // From the two lists of to_binary.
  FisheyeCalibration(uint32_t width, uint32_t height, const std::vector<float>& left, const std::vector<float>& right);
  // The other two constructors end up here, so rig_ and model_ are always set from the same
  // cameras.
  FisheyeCalibration(uint32_t width, uint32_t height, const Rig& rig);

  // The baseline, then the left and the right camera, 23 floats in all.
  std::vector<float> as_vector() const override;
  std::string type_name() const override { return "fisheye"; }
  // Stored by to_binary to tell the models apart, so it must differ from the other models' ids,
  // such as 2 for FlatCalibration.
  int32_t type_id() const override { return 1; }
  std::string pretty_print() const override;
  JsonValue to_json() const override;
  std::vector<float> get_distortion_coefficients(uint32_t camera) const override;
  std::vector<float> get_camera_matrix(uint32_t camera) const override;
  Matrix4f get_extrinsic_matrix(uint32_t camera) const override;
  // Turns the ray by the camera's rotation.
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
  std::vector<ExtrinsicTensorUpdate> get_extrinsic_matrices() const override;

  const FisheyeUndistortionModel& model() const { return model_; }

 private:
  // Picks by the same rule as the model's optics(), so that an index means the same camera in
  // both.
  const Camera& camera_at(uint32_t camera) const { return camera == 0 ? rig_.left : rig_.right; }

  Rig rig_;
  // Holds its own copy of the lenses and rotations. Code that changed rig_ would have to rebuild
  // this as well.
  FisheyeUndistortionModel model_;
};

}  // namespace zell
