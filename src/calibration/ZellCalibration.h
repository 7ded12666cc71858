// The model of the first stereo devices: two cameras on a common baseline, with rational lens distortion.
#pragma once

#include <array>

#include "calibration/CalibInversion.h"
#include "calibration/Calibration.h"
#include "calibration/SerializedCalibration.h"

// A pixel's place on the sensor is the camera's image offset plus the image scale times the pixel. Between the sensor
// and a ray lies the stereographic plane, which reaches beyond 90 degrees.
class ZellCalibration : public zell::Calibration {
 public:
  // What the device stores of a camera, and what SetUp and FitInverse derive from it.
  struct Camera {
    CameraCalibration stored = {};  // "rotation" last component first
    CalibInversion::Lens lens;
    CalibInversion::RationalSet stereographic_to_sensor = {};
    CalibInversion::RationalSet reported = {};  // what applications get as distortion coefficients
    Eigen::Matrix3f to_stereographic = Eigen::Matrix3f::Identity(), from_stereographic = Eigen::Matrix3f::Identity();
    float inverse_f = 0;

    void SetUp(double x_offset);
    void FitInverse();
    cv::Point2f SensorToStereographic(cv::Point2f sensor) const;
    cv::Point2f StereographicToSensor(cv::Point2f point) const;
  };

  struct ImageGeometry {
    std::array<cv::Point2f, 2> offsets;  // the sensor position of pixel (0, 0), left and right
    cv::Point2f scale;                   // sensor units per pixel
    float width = 0, height = 0;         // of one camera's image, in pixels
  };

  // From a device's calibration block; throws calibration_exception for a damaged one.
  ZellCalibration(const SerializedCalibration& block, const ImageGeometry& image);
  ZellCalibration(const zell::JsonValue& json, float width, float height);
  // `fit` off keeps the lens mappings of the records.
  ZellCalibration(const Camera& left, const Camera& right, const ImageGeometry& image, bool fit, float baseline,
                  float q2init);

  std::vector<float> as_vector() const override;
  std::string type_name() const override { return "zell"; }
  int32_t type_id() const override { return 0; }
  std::string pretty_print() const override;
  zell::JsonValue to_json() const override;
  std::vector<float> get_distortion_coefficients(uint32_t camera) const override;
  std::vector<float> get_camera_matrix(uint32_t camera) const override;  // in units of half the image
  zell::Matrix4f get_extrinsic_matrix(uint32_t camera) const override;
  cv::Point2f PixelToRectilinear(cv::Point2f pixel, uint32_t camera) const override;
  cv::Point2f RectilinearToPixel(cv::Point2f ray, uint32_t camera) const override;
  zell::Matrix4f get_scale_offset_matrix(uint32_t camera) const override;
  int64_t get_baseline_um() const override;
  // Without offsets the current ones stay, left with left.
  void Rotate180(const std::optional<Eigen::Vector4f>& image_offsets) override;
  zell::CalibrationBinary to_binary() const override;
  bool uses_legacy_image_order() const override { return true; }
  int32_t get_camera_rotation(uint32_t) const override { return 0; }
  int32_t get_native_origin() const override { return zell::OriginZellLegacy; }
  std::optional<zell::Matrix4f> get_transform_to_origin(int32_t origin) const override;
  void set_extrinsic_matrices(const std::vector<zell::Matrix4f>& poses) override;
  std::vector<zell::ExtrinsicTensorUpdate> get_extrinsic_matrices() const override;

  const ImageGeometry& image() const { return image_; }

 private:
  void SetUpCameras(bool fit);

  float baseline_ = 0;  // millimetres
  float q2init_ = 0;
  uint8_t version_ = 2;
  std::array<Camera, 2> cameras_;  // left, right
  ImageGeometry image_;
};
