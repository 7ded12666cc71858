/*
 * Draws a synthetic stereo recording and describes the camera that would have taken it. For each
 * frame and camera, a black image receives the hands that palm() reports, projected through one
 * shared calibration, and is appended to a single IDX buffer. The text and JSON forms come from
 * that same calibration, so they keep matching the drawn images.
 */
#include "samples/Recording.h"

#include <fmt/format.h>
#include <fmt/ranges.h>

#include <opencv2/imgproc.hpp>

#include "calibration/ZellCalibration.h"
#include "cameras/recording/IdxImages.h"
#include "foundation/streams/BigEndian.h"
#include "samples/HandCurves.h"
#include "samples/HandImage.h"

namespace samples {

namespace {

constexpr float baseline = 40;  // millimetres

// Two cameras without distortion that see about 100 degrees.
const ZellCalibration& calibration() {
  static const ZellCalibration made = [] {
    SerializedCalibration block = CalibrationBlockInit();
    block.baseline = baseline;
    for (CameraCalibration& camera : block.cameras) {
      // With f at 160 and 191.5 pixels from centre to edge, the half angle is atan(191.5 / 160),
      // about 50 degrees.
      camera.intrinsics.f = camera.extrinsics.f = 160;
      camera.intrinsics.offset[0] = camera.intrinsics.offset[1] = (image_side - 1) / 2.0f;
    }
    CalibrationBlockSeal(block);
    return ZellCalibration(block, {.offsets = {}, .scale = {1, 1}, .width = image_side, .height = image_side});
  }();
  return made;
}

// Device x grows to the left of the images, z down; camera 0 is the left one.
cv::Point2f project(cv::Point3f point, uint32_t camera) {
  const float camera_x = camera == 0 ? baseline / 2 : -baseline / 2;
  // y is the distance from the cameras and must not be 0. At x 0 and y 200, camera 0 gets 20 / 200
  // = 0.1 and camera 1 gets -0.1.
  return calibration().RectilinearToPixel({(camera_x - point.x) / point.y, point.z / point.y}, camera);
}

void draw_hand(cv::Mat& image, bool left, const std::array<double, 3>& palm, uint32_t camera) {
  static const cv::Mat hands[] = {hand_image(false), hand_image(true)};
  constexpr float centre = hand_image_centre, reach = 100;
  const cv::Point3f middle(static_cast<float>(palm[0]), static_cast<float>(palm[1]), static_cast<float>(palm[2]));
  // Three point pairs fix the affine map: 100 pixels of the hand image become 100 millimetres
  // along x or z. All share the palm's y, so the hand lies parallel to the images.
  const cv::Point2f from[] = {{centre, centre}, {centre + reach, centre}, {centre, centre + reach}};
  const cv::Point2f to[] = {project(middle, camera), project(middle + cv::Point3f(reach, 0, 0), camera),
                            project(middle + cv::Point3f(0, 0, reach), camera)};
  cv::Mat hand;
  cv::warpAffine(hands[left], hand, cv::getAffineTransform(from, to), image.size());
  // The brighter pixel wins, so the black around one hand doesn't erase the other.
  image = cv::max(image, hand);
}

}  // namespace

std::vector<uint8_t> recording() {
  std::vector<uint8_t> file;
  constexpr size_t image_size = size_t{image_side} * image_side;
  file.reserve(16 + 2 * frame_count * image_size);
  zell::append_big_endian(file, kr::kIdxImages);
  for (const uint32_t size : {2 * frame_count, image_side, image_side}) zell::append_big_endian(file, size);
  for (int frame = 0; frame < frame_count; ++frame) {
    for (const uint32_t camera : {0, 1}) {
      cv::Mat image = cv::Mat::zeros(image_side, image_side, CV_8UC1);
      for (const bool left : {false, true})
        if (const auto middle = palm(left, frame)) draw_hand(image, left, *middle, camera);
      // This camera model numbers its lit frames here.
      if (camera == 0) image.row(image_side - 1).colRange(4, 8).setTo(1);
      // The rows lie without gaps, so this adds exactly the image_side * image_side bytes that the
      // header announces.
      file.insert(file.end(), image.datastart, image.dataend);
    }
  }
  return file;
}

std::string calibration_text() {
  return fmt::format("{}\n", fmt::join(calibration().as_vector(), " "));
}

std::string calibration_json() {
  return calibration().pretty_print();
}

}  // namespace samples
