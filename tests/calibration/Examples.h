// Calibrations that several tests use.
#pragma once

#include <gmock/gmock.h>

#include "calibration/FisheyeCalibration.h"
#include "calibration/KbRad4.h"
#include "calibration/ZellCalibration.h"

inline zell::JsonValue ParseJson(std::string_view text) {
  zell::JsonValue value;
  EXPECT_TRUE(zell::JsonValue::Parse(text, value)) << text;
  return value;
}

// The type and text of what a call throws.
template <typename Exception, typename Call>
std::string ThrownText(Call call) {
  try {
    call();
  } catch (const Exception& exception) {
    return exception.what();
  }
  return "nothing of this type thrown";
}

// A block whose parameters are all different, sealed.
inline SerializedCalibration ExampleBlock() {
  SerializedCalibration block = CalibrationBlockInit();
  block.baseline = 40;
  block.q2init = 0.001f;
  block.cameras[0] = {{200, {3, -2}, {0.0005f, -0.0004f}, {0.15f, 0.02f, 0.001f, 0.01f, 0.002f, 0.0001f}},
                      {1.5f, 0.01f, 0.002f, {0.02f, -0.03f, 0.01f}}};
  block.cameras[1] = {{210, {-4, 1}, {-0.0003f, 0.0002f}, {0.14f, 0.03f, 0.002f, 0.02f, 0.001f, 0.0002f}},
                      {1.25f, 0.02f, -0.001f, {-0.01f, 0.02f, 0.03f}}};
  CalibrationBlockSeal(block);
  return block;
}

inline ZellCalibration::ImageGeometry ExampleImage() {
  return {.offsets = {cv::Point2f{-320, -240}, cv::Point2f{-318, -242}}, .scale = {1, 2}, .width = 640, .height = 240};
}

inline ZellCalibration ExampleZell() {
  return {ExampleBlock(), ExampleImage()};
}

inline zell::FisheyeCalibration ExampleFisheye() {
  return {640,
          480,
          {.baseline = 64,
           .left = {280, 281, 320, 240, {0.05f, -0.01f, 0.002f, -0.0005f}, {0.01f, -0.02f, 0.005f}},
           .right = {282, 283, 322, 238, {0.04f, -0.02f, 0.003f, -0.0004f}, {-0.01f, 0.02f, 0.003f}}}};
}

inline kr::KbRad4::Camera ExampleKbRad4Camera(float tx = 0) {
  kr::KbRad4::Camera camera;
  camera.fx = 280, camera.fy = 281, camera.cx = 318, camera.cy = 242;
  camera.k1 = 0.05f, camera.k2 = -0.01f, camera.k3 = 0.002f, camera.k4 = -0.0005f;
  camera.tx = tx;
  camera.width = 640, camera.height = 480;
  return camera;
}

// A matrix whose rows are given.
inline zell::Matrix4f Rows(const std::array<float, 16>& values) {
  return Eigen::Map<const Eigen::Matrix<float, 4, 4, Eigen::RowMajor>>(values.data());
}

MATCHER_P2(IsNear, expected, tolerance, "") {
  *result_listener << "which is\n" << arg << "\nexpected\n" << expected;
  return (arg - expected).cwiseAbs().maxCoeff() <= tolerance;
}
