/*
 * Plays images from memory as pairs, one above the other. The constructor loads the calibration,
 * then the images, and runs through the first pairs with read to learn the illumination pattern.
 * Each read moves next_image_ by two and timestamp_ by one step, whether or not it delivers a
 * frame. Size, rate and the place of the illumination marker come from characteristics_, while the
 * bounds of the pixel data come from images_.
 */
#include "cameras/recording/VideoCapture.h"

#include <algorithm>
#include <stdexcept>
#include <utility>
#include <vector>

#include "calibration/FlatCalibration.h"
#include "cameras/recording/PlaybackTime.h"
#include "cameras/recording/RecordingCalibration.h"
#include "data/ProductIds.h"
#include "foundation/log/Logger.h"

namespace zell::fake {

VideoCapture::VideoCapture(const CaptureDeviceCharacteristics& characteristics, const std::string& recording,
                           const std::string& calibration, bool looping, bool load_video, ResourceLocation location)
    : characteristics_(characteristics), looping_(looping), fps_(characteristics.fps) {
  load_calibration(calibration, location);
  if (load_video) load_frames(recording, location);
  illumination_pattern_ = analyse_illumination();
  // The analysis has used read and so moved both counters; playing has to start again at the first
  // pair.
  timestamp_ = 0;
  next_image_ = 0;
}

void VideoCapture::load_calibration(const std::string& path, ResourceLocation location) {
  if (path.ends_with(".txt")) return load_text_calibration(path, location);
  if (path.ends_with(".json")) return load_json_calibration(path, location);
  ZELL_LOG(console, error, "Failed loading file: {} unsupported extension", path);
  throw std::runtime_error("FakeCapture unsupported calibration extension");
}

// The numbers that the first devices hand to the network.
void VideoCapture::load_text_calibration(const std::string& path, ResourceLocation location) {
  if (characteristics_.captureBackend != "uvc") {
    ZELL_LOG(console, error, "Backend {} not supported by the fake capture device", characteristics_.captureBackend);
    throw std::runtime_error("FakeCapture unsupported capture_backend");
  }
  constexpr size_t kExpected = 71;
  const auto file = GetResourceManager()->Load(path, location);
  std::vector<float> values;
  size_t count = 0;
  // Counting goes on past the expected length so that the error can tell the real one, but the
  // extra values are not stored. The loop also ends at the first text that is no number.
  for (float value; *file >> value; ++count) {
    if (count < kExpected) values.push_back(value);
  }
  if (count != kExpected) {
    ZELL_LOG(console, error, "Failed loading file: {} incorrect calibration length, expected {} actual {}", path,
             kExpected, count);
    throw std::runtime_error("FakeCapture incorrect calibration length");
  }
  calibration_ = std::make_shared<FlatCalibration>(std::move(values), "zell");
}

void VideoCapture::load_json_calibration(const std::string& path, ResourceLocation location) {
  const auto file = GetResourceManager()->Load(path, location);
  JsonValue json;
  JsonValue::Read(*file, json);
  // The characteristics give the width of all images side by side: 1280 for two cameras makes 640
  // for each. Without images the width is 0, which avoids a division by zero.
  const uint32_t width =
      characteristics_.imageCount == 0 ? 0 : characteristics_.frameWidth / characteristics_.imageCount;
  calibration_ =
      LoadCalibrationFromJson(json, static_cast<int32_t>(width), static_cast<int32_t>(characteristics_.frameHeight));
  if (!calibration_) {
    ZELL_LOG(console, error, "Failed loading file: {} unknown calibation format", path);
    throw std::runtime_error("FakeCapture Unsupported json calibration");
  }
}

void VideoCapture::load_frames(const std::string& path, ResourceLocation location) {
  ZELL_LOG(console, info, "Loading video capture stream from {}", path);
  images_ = kr::ReadIdxImages(*GetResourceManager()->Load(path, location));
  images_.count -= images_.count % 2;  // an odd last image has no partner
  // Just the two numbers change places; the pixels stay in the order in which they were loaded.
  if (characteristics_.transpose) std::swap(images_.rows, images_.columns);
}

IlluminationPattern VideoCapture::analyse_illumination() {
  bool lit = false, dark = false;
  for (uint32_t i = 0; i < std::min<uint32_t>(images_.count, 10); ++i) {
    cv::Mat image;
    bool illuminated = false;
    if (!read(image, illuminated)) {
      ZELL_LOG(console, error, "FakeCapture device, failed analysing video!");
      break;
    }
    (illuminated ? lit : dark) = true;
  }
  // One lit and one dark frame among those read are enough for Alternating. Without any frames the
  // pattern is NoneLit.
  if (lit && dark) return IlluminationPattern::Alternating;
  return lit ? IlluminationPattern::AllLit : IlluminationPattern::NoneLit;
}

bool VideoCapture::set_fps(double fps) {
  // A rate of 0 would make the step in read infinite, which ToTimeStep turns into 0, and the clock
  // would stand still.
  if (fps == 0) return false;
  fps_ = fps;
  return true;
}

Size VideoCapture::frame_size() const {
  // From side by side to one above the other: 1280 x 480 becomes 640 x 960.
  return {static_cast<int32_t>(characteristics_.frameWidth / 2),
          static_cast<int32_t>(characteristics_.frameHeight * 2)};
}

bool VideoCapture::read(cv::Mat& image, bool& illuminated) {
  const bool available = images_.count != 0 && (looping_ || next_image_ < images_.count);
  if (available) {
    // Both the count and next_image_ are even, so the pair never runs past the last image. With 6
    // images, position 8 wraps to image 2 and the frame holds images 2 and 3.
    uint8_t* const pixels = images_.pixels.get() + next_image_ % images_.count * images_.image_size();
    // The inner Mat only points into images_; the clone gives the caller pixels of its own.
    image = cv::Mat(2 * images_.rows, images_.columns, CV_8UC1, pixels).clone();
    illuminated = is_illuminated(image);
  }
  // The fraction is cut off: 30 frames per second give steps of 33333 microseconds.
  timestamp_ += static_cast<uint64_t>(ToTimeStep(1e6 / fps_));
  next_image_ += 2;
  return available;
}

// The marker is a number at the end of the upper image.
bool VideoCapture::is_illuminated(const cv::Mat& image) const {
  const uint32_t height = characteristics_.frameHeight;
  if (!MarksDarkFrames(characteristics_.product_id)) return true;
  // The marker's row and its eight columns must lie inside the image before they are read. Where
  // no marker can be read, the frame counts as lit.
  if (height == 0 || height > static_cast<uint32_t>(image.rows) || image.cols < 8) return true;
  const uint8_t* const row = image.ptr(static_cast<int>(height - 1));
  // The number takes bytes 4 to 7 of the row, and a frame is dark only if all four are 0.
  return std::any_of(row + 4, row + 8, [](uint8_t byte) { return byte != 0; });
}

Matrix4f VideoCapture::head_pose() const {
  throw std::logic_error("Function not implemented");
}

}  // namespace zell::fake
