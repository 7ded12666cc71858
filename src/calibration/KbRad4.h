// The model of camera rigs calibrated with the Kannala-Brandt fisheye model with four radial terms.
#pragma once

#include <opencv2/core/mat.hpp>
#include <span>

#include "calibration/Calibration.h"
#include "calibration/FisheyeLens.h"
#include "calibration/SerializedCalibration.h"
#include "foundation/threads/Mutex.h"

namespace kr {

// Holds any number of cameras. Camera 0 is the origin, in metres and with the axes of OpenCV's camera model.
//
// Everything that follows from the camera records is kept beside them. The constructors and Rotate180 bring it up to
// date themselves; after set_device_cameras and set_image_size the builder calls both update operations.
class KbRad4 : public zell::Calibration {
 public:
  // 23 floats, in the order of the binary form.
  struct Camera {
    float fx = 0, fy = 0, cx = 0, cy = 0;  // pixels
    float skew = 0;
    float k1 = 0, k2 = 0, k3 = 0, k4 = 0;
    // Rotation, row by row, and translation (metres) take a point of camera 0's frame into this camera's frame.
    float r11 = 1, r12 = 0, r13 = 0, r21 = 0, r22 = 1, r23 = 0, r31 = 0, r32 = 0, r33 = 1;
    float tx = 0, ty = 0, tz = 0;
    float width = 0, height = 0;  // pixels

    Eigen::Matrix3f rotation() const;
    Eigen::Vector3f translation() const { return {tx, ty, tz}; }
    zell::Matrix4f pose() const;
    void set_pose(const zell::Matrix4f& pose);
  };

  KbRad4() = default;  // no cameras
  KbRad4(const zell::JsonValue& json, float width, float height);
  explicit KbRad4(std::vector<Camera> cameras, std::optional<zell::Matrix4f> legacy_transform = std::nullopt);
  explicit KbRad4(std::span<const uint8_t> binary);  // the blob of to_binary

  const std::vector<Camera>& cameras() const { return cameras_; }

  std::vector<float> as_vector() const override;
  std::string type_name() const override { return "kbrad4"; }
  int32_t type_id() const override { return 3; }
  std::string pretty_print() const override;
  zell::JsonValue to_json() const override;
  std::vector<float> get_distortion_coefficients(uint32_t camera) const override;
  std::vector<float> get_camera_matrix(uint32_t camera) const override;
  zell::Matrix4f get_extrinsic_matrix(uint32_t camera) const override;  // legacy axes, millimetres
  // Turns the ray by the camera's stored rotation; RectilinearToPixel takes rays in the camera's own frame.
  cv::Point2f PixelToRectilinear(cv::Point2f pixel, uint32_t camera) const override;
  cv::Point2f RectilinearToPixel(cv::Point2f ray, uint32_t camera) const override;
  cv::Point2f RectilinearToPixel(cv::Point2f ray, uint32_t camera, bool use_rotation) const;
  zell::Matrix4f get_scale_offset_matrix(uint32_t camera) const override;
  int64_t get_baseline_um() const override;
  void Rotate180(const std::optional<Eigen::Vector4f>& image_offsets) override;
  zell::CalibrationBinary to_binary() const override;
  bool uses_legacy_image_order() const override { return false; }
  int32_t get_camera_rotation(uint32_t camera) const override;
  int32_t get_native_origin() const override { return zell::OriginCamZero; }
  std::optional<zell::Matrix4f> get_transform_to_origin(int32_t origin) const override;
  void set_extrinsic_matrices(const std::vector<zell::Matrix4f>& poses) override;
  std::vector<zell::ExtrinsicTensorUpdate> get_extrinsic_matrices() const override;

  // From camera 0's frame, in legacy axes and millimetres, to the middle of the rig. Empty for a rig that is no pair
  // and brought no transform of its own.
  std::optional<zell::Matrix4f> GetTransformToZellLegacy() const;

  // The device block of a pair; throws for any other number of cameras. Image sizes are not part of it.
  SerializedCalibration Serialize() const;
  void set_device_cameras(const SerializedCalibration& block);  // builders only
  void set_image_size(float width, float height);               // of every camera; builders only
  void update_extrinsic_matrices();
  void update_stereographic_maps();

  zell::Matrix4f legacy_camera_matrix(uint32_t camera) const;
  // As seen in the image after the quarter turn of get_camera_rotation.
  zell::FisheyeLens rotated_intrinsics(uint32_t camera) const;
  // The pixel of a direction in legacy axes, y being the optical axis.
  cv::Point2f project_point(const Eigen::Vector3f& direction, uint32_t camera, bool use_rotation) const;
  // Writes the relative image positions (u, 1 - v) of rays in steps of 1/8 about the optical axis, row by row. The
  // table has room for two floats per ray.
  void fill_undistortion_table(uint32_t camera, std::span<float> table, int columns, int rows) const;

  // The cameras of a pair, seen from the middle between them; empty for other rigs.
  const std::vector<Camera>& centred_cameras() const { return centred_cameras_; }
  // The x and y maps that turn a camera's image into a stereographic view about the middle of the pair.
  std::vector<cv::Mat> get_stereographic_maps(uint32_t camera) const;

 private:
  void calculate_centred_calibrations();
  void detect_turned_pair();

  std::vector<Camera> cameras_;
  std::vector<Camera> centred_cameras_;
  std::vector<zell::Matrix4f> extrinsic_matrices_;
  std::optional<zell::Matrix4f> legacy_transform_;
  bool turned_pair_ = false;  // two cameras, mounted with opposite quarter turns

  // Few users read the maps and they take long to make, so the first one who asks pays.
  mutable zell::Mutex maps_mutex_;
  mutable std::vector<std::vector<cv::Mat>> stereographic_maps_ ZELL_GUARDED_BY(maps_mutex_);
};

}  // namespace kr
