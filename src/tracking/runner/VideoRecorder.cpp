/*
 * Writes frames to a recording, each with the gain, exposure, pulse width and time the device
 * gives at that moment. The constructor opens the files with a header made from the device. The
 * first frame may still correct that header, which makes the files anew; from then on a frame of
 * another size ends the recording. The files are closed by finish, also after write_frame has
 * given false.
 */
#include "tracking/runner/VideoRecorder.h"

#include <exception>
#include <stdexcept>
#include <utility>

#include "foundation/log/Logger.h"

namespace kr {

VideoRecorder::VideoRecorder(std::shared_ptr<const zell::CaptureDevice> device, const std::string& format,
                             std::filesystem::path path, std::filesystem::path calibration_path)
    : device_(std::move(device)),
      format_(format == "bin" ? 0 : 1),
      path_(std::move(path)),
      calibration_path_(std::move(calibration_path)) {
  const auto calibration = device_->get_calibration();
  if (!calibration) throw std::runtime_error("Calibration not received");
  const zell::Size size = device_->get_camera_resolution();
  header_ = {.num_cameras = device_->get_camera_count(),
             .frame_height = size.height,
             .frame_width = size.width,
             .calibration = calibration->to_json().ToString(),
             .visible_light_filtering = true};
  open_files();
  ZELL_LOG(console, info, "Recording started: {}", path_.string());
}

void VideoRecorder::open_files() {
  writer_.reset();  // it may have the same files open
  writer_ = MakeFrameRecorder(format_, path_, header_, calibration_path_);
  if (!writer_) throw std::runtime_error("Could not create recording format object");
}

// The first frame decides: it may have been scaled, or the device may have changed since.
bool VideoRecorder::fit_header(const zell::ImageFrame& frame) {
  const int cameras = frame.image_count();
  // The images of the cameras lie one below the other: a frame of 800 rows from 2 cameras has 400
  // for each. A frame without images gets 0, which avoids a division by zero.
  const int height = cameras ? frame.height() / cameras : 0;
  if (cameras == header_.num_cameras && height == header_.frame_height && frame.width() == header_.frame_width)
    return true;
  if (frame_count_ > 0) {
    ZELL_LOG(console, error, "Recording ended: the size of the frames has changed: {}", path_.string());
    return false;
  }
  header_.num_cameras = cameras;
  header_.frame_height = height;
  header_.frame_width = frame.width();
  try {
    open_files();
  } catch (const std::exception& error) {
    ZELL_LOG(console, error, "Recording ended: {}", error.what());
    return false;
  }
  return true;
}

bool VideoRecorder::write_frame(const zell::ImageFrame& frame) {
  if (!fit_header(frame)) return false;
  RecordingFrame record;
  record.gain = static_cast<uint32_t>(device_->get_gain());
  record.pulse_width = device_->get_led_pulse_width().value_or(0);
  record.exposure = static_cast<uint64_t>(device_->get_exposure());
  record.timestamp = device_->get_last_frame_time();
  record.frame_number = ++frame_count_;
  record.illuminated = !frame.is_dark();
  const cv::Mat image = frame.image();
  // total() counts pixels, not bytes, so the copy relies on one byte per pixel and on rows without
  // gaps.
  record.pixels.assign(image.data, image.data + image.total());
  if (writer_->push_frame(std::move(record))) return true;
  ZELL_LOG(console, error, "Recording ended by an error: {}", path_.string());
  return false;
}

zell::RecordingInfo VideoRecorder::finish() {
  // There is no writer when the files could not be made anew for the first frame.
  return {writer_ ? writer_->finish() : 0, path_};
}

}  // namespace kr
