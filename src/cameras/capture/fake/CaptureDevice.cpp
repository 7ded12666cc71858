#include "cameras/capture/fake/CaptureDevice.h"

#include <fmt/format.h>

#include <algorithm>
#include <cmath>
#include <filesystem>
#include <limits>
#include <thread>
#include <utility>

#include "cameras/recording/Bin2Capture.h"
#include "cameras/recording/VideoCapture.h"
#include "data/ProductIds.h"
#include "foundation/config/Config.h"
#include "foundation/log/Logger.h"
#include "foundation/paths/Directories.h"
#include "foundation/system/Clock.h"

namespace zell::fake {
namespace {

using std::chrono::steady_clock;

bool is_bin2(const FakeDeviceDescription& description) {
  return std::filesystem::path(description.video).extension() == ".bin2";
}

std::unique_ptr<IVideoCapture> open_video(const FakeDeviceDescription& description) {
  const auto& kind = description.characteristics;
  if (is_bin2(description)) {
    const auto fps = kind.fpsOverride ? std::optional(kind.fps) : std::nullopt;
    return std::make_unique<Bin2Capture>(description.video, description.looping, description.location, fps);
  }
  return std::make_unique<VideoCapture>(kind, description.video, description.calibration, description.looping,
                                        description.load_video, description.location);
}

// A switch of the server's settings file; off when there is none.
bool read_switch(const char* key) {
  return Config(GetHandTrackerConfigPath()).Get(key, false);
}

// When something is due that was recorded `microseconds` after its predecessor. Never more than a second later: the
// recording may hold a gap, and the reader must come back to see that it should stop.
steady_clock::time_point due_time(const std::optional<steady_clock::time_point>& predecessor, int64_t microseconds) {
  if (!predecessor) return {};
  return *predecessor + std::chrono::microseconds(std::clamp<int64_t>(microseconds, 0, 1'000'000));
}

}  // namespace

CaptureDevice::CaptureDevice(uint32_t id, const FakeDeviceDescription& description)
    : CaptureDevice(id, description, open_video(description)) {}

CaptureDevice::CaptureDevice(uint32_t id, const FakeDeviceDescription& description,
                             std::unique_ptr<IVideoCapture> video)
    : serial_number_(description.serial_override.empty() ? fmt::format("FAKE-DEVICE-SERIAL-NUMBER-{}", id)
                                                         : description.serial_override),
      device_type_(description.characteristics.product_id == kQuintarController2ProductId ? "Quintar Controller 2"
                                                                                          : "FakeCaptureDevice"),
      default_tracking_mode_(description.default_tracking_mode),
      temperatures_(description.temperatures),
      fast_playback_(description.fast_playback),
      precise_frame_timing_(read_switch("precise_frame_timing")),
      transform_configurable_(description.device_transform_configurable),
      stereo_only_(!is_bin2(description)),
      video_(std::move(video)),
      imu_(description.imu, description.imu_calibration, description.looping, description.load_imu,
           description.location) {
  ZELL_LOG(console, info, "Created fake capture device");
  if (precise_frame_timing_) ZELL_LOG(console, info, "Precise frame timing enabled");
}

CaptureDevice::~CaptureDevice() {
  close();
}

bool CaptureDevice::open() {
  ZELL_LOG(user, info, "Opening Fake capture device.");
  const MutexLock lock(mutex_);
  open_ = true;
  return true;
}

void CaptureDevice::close() {
  {
    const MutexLock lock(mutex_);
    open_ = false;
    last_frame_.reset();
    last_imu_sample_.reset();
  }
  closed_.notify_all();
  ZELL_LOG(user, info, "Closing Fake capture device.");
}

std::shared_ptr<ImageFrame> CaptureDevice::read() {
  MutexLock lock(mutex_);
  if (!open_) return nullptr;
  const uint64_t before = video_->timestamp();
  cv::Mat image;
  bool illuminated = true;
  if (!video_->read(image, illuminated)) return nullptr;
  auto frame = make_frame(std::move(image), illuminated);

  if (!fast_playback_) {
    const uint64_t after = video_->timestamp();
    const uint64_t interval = after > before ? std::min<uint64_t>(after - before, 1'000'000) : 0;
    const auto due = due_time(last_frame_, static_cast<int64_t>(interval));
    if (precise_frame_timing_) {
      lock.unlock();
      while (open_ && steady_clock::now() < due) std::this_thread::yield();
      lock.lock();
    } else {
      closed_.wait_until(lock, due, [this] { return !open_; });
    }
    if (!open_) return nullptr;
  }
  last_frame_ = steady_clock::now();
  last_frame_time_ = ZellClockNow();
  return frame;
}

std::shared_ptr<ImageFrame> CaptureDevice::make_frame(cv::Mat&& image, bool illuminated) const {
  const uint8_t cameras = stereo_only_ ? 2 : video_->image_count();
  using PerCamera = std::vector<uint32_t>;
  return std::make_shared<ImageFrame>(std::move(image), !illuminated, cameras, PerCamera(cameras, 1),
                                      PerCamera(cameras, 1), PerCamera(cameras, 0));
}

double CaptureDevice::get_fps() const {
  const MutexLock lock(mutex_);
  return open_ ? video_->fps() : std::numeric_limits<double>::quiet_NaN();
}

bool CaptureDevice::set_fps(double fps) {
  const MutexLock lock(mutex_);
  return open_ && video_->set_fps(fps);
}

Size CaptureDevice::get_resolution() const {
  const MutexLock lock(mutex_);
  return open_ ? video_->frame_size() : Size{};
}

Size CaptureDevice::get_camera_resolution() const {
  const Size stacked = get_resolution();
  const int32_t cameras = get_camera_count();
  return {stacked.width, cameras ? stacked.height / cameras : 0};
}

uint8_t CaptureDevice::get_camera_count() const {
  const MutexLock lock(mutex_);
  return open_ ? video_->image_count() : 0;
}

uint64_t CaptureDevice::get_last_frame_time() const {
  const MutexLock lock(mutex_);
  return last_frame_time_;
}

int64_t CaptureDevice::get_exposure() const {
  const MutexLock lock(mutex_);
  return open_ ? exposure_ : 0;
}

bool CaptureDevice::set_exposure(int64_t nanoseconds, bool /*force*/) {
  const MutexLock lock(mutex_);
  if (open_) exposure_ = nanoseconds;
  return open_;
}

std::shared_ptr<const Calibration> CaptureDevice::get_calibration() const {
  const MutexLock lock(mutex_);
  return open_ ? video_->calibration() : nullptr;
}

std::string CaptureDevice::get_calibration_type() const {
  const auto calibration = get_calibration();
  return calibration ? calibration->type_name() : "";
}

Matrix4f CaptureDevice::get_device_transform() {
  return transform_configurable_ ? transform_.get(serial_number_, device_type_) : Matrix4f::Identity();
}

bool CaptureDevice::set_device_transform(const Matrix4f& transform) {
  if (!transform_configurable_) return false;
  transform_.set(serial_number_, transform);
  announce_transform();
  return true;
}

bool CaptureDevice::unset_device_transform() {
  if (!transform_configurable_) return false;
  transform_.unset(serial_number_, device_type_);
  announce_transform();
  return true;
}

void CaptureDevice::announce_transform() {
  if (notify_device_change()) ZELL_LOG(console, debug, "Trigger Device Change Callback: Altered device transform");
}

bool CaptureDevice::OpenImu() {
  return imu_.enabled();
}

std::optional<ImuCalibration> CaptureDevice::GetImuCalibration() {
  return imu_.calibration();
}

std::optional<ImuSample> CaptureDevice::ReadImu() {
  MutexLock lock(mutex_);
  if (!open_) return std::nullopt;
  const int64_t before = imu_.elapsed();
  auto sample = imu_.next_sample();
  if (!sample) return std::nullopt;

  if (!fast_playback_) {
    const auto due = due_time(last_imu_sample_, imu_.elapsed() - before);
    lock.unlock();
    while (open_ && steady_clock::now() < due) {
    }
    lock.lock();
    if (!open_) return std::nullopt;
  }
  sample->system_us = ZellClockNow();
  last_imu_sample_ = steady_clock::now();
  return sample;
}

bool CaptureDevice::mixes_dark_frames() const {
  const MutexLock lock(mutex_);
  return video_->illumination_pattern() == IlluminationPattern::Alternating;
}

SelectionAttributes CaptureDevice::getSelectionAttributes() {
  SelectionAttributes attributes = zell::CaptureDevice::getSelectionAttributes();
  attributes.frameRate.supported = {30, 45, 60, 90, 120};
  attributes.frameRate.selected = get_fps();
  const bool subtraction = mixes_dark_frames();
  attributes.frameSubtraction.supported = subtraction ? std::vector{false, true} : std::vector{false};
  attributes.frameSubtraction.selected = subtraction && read_switch("frame_subtraction");
  attributes.resolution.supported = {*attributes.resolution.selected};
  attributes.cameraCount.supported = {*attributes.cameraCount.selected};
  return attributes;
}

bool CaptureDevice::applySelectionAttributes(const SelectionAttributes& attributes) {
  if (attributes.frameRate.selected && !set_fps(*attributes.frameRate.selected)) return false;
  if (!attributes.frameSubtraction.selected.value_or(false) || mixes_dark_frames()) return true;
  ZELL_LOG(console, error, "Attempting to enabled framesub on recording without mixed illumination");
  return false;
}

void CaptureDevice::set_on_device_change_callback(std::function<void()> callback) {
  ZELL_LOG(console, info, "Fake device - set up callback");
  zell::CaptureDevice::set_on_device_change_callback(std::move(callback));
}

}  // namespace zell::fake
