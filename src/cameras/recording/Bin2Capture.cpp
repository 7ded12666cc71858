/*
 * Plays a recording, loaded whole by the constructor, through the video capture interface. Each
 * successful read hands out the next frame with its lighting flag and head pose, and moves the
 * playback clock on by the recorded interval, stretched by the ratio of recorded to playback rate.
 * A new rate therefore affects only later reads. The recorded rate and the lighting pattern are
 * judged from the start of the recording alone.
 */
#include "cameras/recording/Bin2Capture.h"

#include <algorithm>
#include <span>
#include <stdexcept>

#include "cameras/recording/PlaybackTime.h"
#include "cameras/recording/RecordingCalibration.h"

namespace zell::fake {
namespace {

constexpr size_t kAnalysedFrames = 10;

}  // namespace

Bin2Capture::Bin2Capture(const std::string& recording, bool looping, ResourceLocation location,
                         std::optional<double> playback_fps)
    : recording_(GetResourceManager()->GetPath(recording, location)),
      looping_(looping),
      recorded_fps_(measure_fps()),
      fps_(recorded_fps_) {
  JsonValue json;
  JsonValue::Parse(recording_.calibration, json);
  calibration_ = LoadCalibrationFromJson(json, static_cast<int32_t>(recording_.frame_width),
                                         static_cast<int32_t>(recording_.frame_height));
  if (!calibration_) throw std::runtime_error("FakeCapture Unsupported json calibration");
  if (playback_fps) set_fps(*playback_fps);
}

double Bin2Capture::measure_fps() const {
  const auto& frames = recording_.frames;
  if (frames.size() >= 2) {
    // The index of the last frame is also the number of intervals before it. Ten intervals that
    // take 200000 microseconds give 10 * 1e6 / 200000 = 50.
    const size_t last = std::min(frames.size() - 1, kAnalysedFrames);
    const uint64_t first_time = frames[0].timestamp, last_time = frames[last].timestamp;
    if (last_time > first_time) return static_cast<double>(last) * 1e6 / static_cast<double>(last_time - first_time);
  }
  return 90;
}

bool Bin2Capture::set_fps(double fps) {
  // Written as a negation so that NaN is refused too. The rate is a divisor in read and must stay
  // above zero.
  if (!(fps > 0)) return false;
  fps_ = fps;
  return true;
}

Size Bin2Capture::frame_size() const {
  return {static_cast<int32_t>(recording_.frame_width),
          static_cast<int32_t>(recording_.frame_height * recording_.num_cameras)};
}

IlluminationPattern Bin2Capture::illumination_pattern() const {
  const auto frames = std::span(recording_.frames).first(std::min(recording_.frames.size(), kAnalysedFrames));
  const auto is_lit = [](const auto& frame) { return frame.illuminated; };
  // Also the answer for a recording without frames, since none_of holds for an empty range.
  if (std::ranges::none_of(frames, is_lit)) return IlluminationPattern::NoneLit;
  return std::ranges::all_of(frames, is_lit) ? IlluminationPattern::AllLit : IlluminationPattern::Alternating;
}

bool Bin2Capture::read(cv::Mat& image, bool& illuminated) {
  const size_t count = recording_.frames.size();
  if (count == 0 || (!looping_ && frames_read_ >= count)) {
    head_pose_ = Matrix4f::Identity();
    return false;
  }
  // The counter runs on across loops and the remainder picks the frame: of 100 frames, the 101st
  // read gives index 0 again.
  const size_t index = frames_read_++ % count;
  const kr::Bin2Recording::FrameMetadata& frame = recording_.frames[index];
  if (frame.extrinsics) throw std::runtime_error("Unsupported");
  image = recording_.decode_image(index);
  illuminated = frame.illuminated;
  head_pose_ = frame.head_pose ? Matrix4f(frame.head_pose->data()) : Matrix4f::Identity();
  // Recorded at 90 and played at 45, an interval of 11000 is passed on as 22000.
  timestamp_ += static_cast<uint64_t>(ToTimeStep(recorded_fps_ / fps_ * static_cast<double>(recorded_interval(index))));
  return true;
}

uint64_t Bin2Capture::recorded_interval(size_t frame) const {
  const auto& frames = recording_.frames;
  if (frames.size() < 2) return 11;
  // Frame 0 has no predecessor and borrows the interval between frames 0 and 1, also each time the
  // recording starts over.
  const size_t later = std::max<size_t>(frame, 1);
  const uint64_t time = frames[later].timestamp, time_before = frames[later - 1].timestamp;
  return time > time_before ? time - time_before : 0;  // a clock that went back
}

}  // namespace zell::fake
