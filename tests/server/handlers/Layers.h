// Layers with one device, number 2, that note what is done to it.
#pragma once

#include <fmt/format.h>

#include <atomic>
#include <cmath>

#include "calibration/FlatCalibration.h"
#include "foundation/threads/Mutex.h"
#include "server/core_layer/ICoreLayer.h"
#include "tests/cameras/StubUvcDevice.h"
#include "tests/server/ClientLayerStub.h"

namespace zell {

// The one id that the stubs recognise. Any other id, such as the 0 that many requests end up with
// when they name no device, leads into the failure branches.
constexpr uint32_t the_device = 2;

// What was called since the last take().
class Calls {
 public:
  // The format is read at run time, so a wrong placeholder shows up as an exception and not as a
  // build error. Entries are joined in call order: add("multi {}", 2) and then add("{} {}", "a",
  // -1) leave "multi 2; a -1".
  template <typename... Arguments>
  void add(const char* format, const Arguments&... arguments) {
    const MutexLock lock(mutex_);
    if (!text_.empty()) text_ += "; ";
    text_ += fmt::format(fmt::runtime(format), arguments...);
  }
  // Reading also empties the text under the same lock, so a call is reported once and the next
  // check starts from nothing.
  std::string take() {
    const MutexLock lock(mutex_);
    return std::exchange(text_, "");
  }

 private:
  Mutex mutex_;
  std::string text_ ZELL_GUARDED_BY(mutex_);
};

// Shares its Calls with the core stub, so one text shows the order of calls across both layers. It
// holds a reference, so the Calls object must outlive it. Getters leave no note; setters do.
struct ClientsWithADevice : ClientLayerStub {
  explicit ClientsWithADevice(Calls& calls) : calls(calls) {}
  Calls& calls;

  // The quotation marks and the slash in the serial number are there to show how each kind of
  // answer escapes them.
  std::vector<DeviceSummary> get_devices() override { return {{the_device, "Type", 3, true, "A/\"1\"", "1.2"}}; }
  std::optional<DeviceDetails> get_device_info(uint32_t id) override {
    if (id != the_device) return std::nullopt;
    return DeviceDetails{"Type", "A1", "1.2", id, true, false, true, Matrix4f::Identity(), 3};
  }
  void set_allow_images(bool allowed) override { calls.add("allow images {}", allowed); }
  std::optional<CameraOrientation> get_camera_orientation(uint32_t id) override {
    return id == the_device ? std::optional(CameraOrientation::FixedInverted) : std::nullopt;
  }
  // Noted before the answer is worked out, so a refused change still shows up in the calls.
  // Automatic is refused even for the known device, which gives the handler a failure to report.
  bool set_camera_orientation(uint32_t id, CameraOrientation orientation) override {
    calls.add("orientation {} {}", id, to_string(orientation));
    return id == the_device && orientation != CameraOrientation::Automatic;
  }
  void set_paused(bool paused) override { calls.add("paused {}", paused); }
  void set_model_evaluation_paused(bool paused) override { calls.add("evaluation paused {}", paused); }
  // An unknown id gets a default mask and no error, so GetImageMask without a device still
  // succeeds.
  MaskConfig get_image_mask(uint32_t id) override {
    return id == the_device ? MaskConfig{0.5, 0.25, 0, 1, 100} : MaskConfig();
  }
  void set_image_mask(uint32_t id, const MaskConfig& mask) override {
    calls.add("mask {}: {} {} {} {} {}", id, mask.lower, mask.upper, mask.left, mask.right, mask.grey_level);
  }
  // True for one mode only, so a test can tell whether the requested mode really arrived here.
  bool get_autoexposure_enabled(TrackingMode mode) override { return mode == TrackingMode::Screentop; }
  void set_autoexposure_enabled(TrackingMode mode, bool enabled) override {
    calls.add("exposure {} {}", to_string(mode), enabled);
  }
  void set_frame_subtraction(bool enabled) override { calls.add("subtraction {}", enabled); }
  void set_isp_enabled(bool enabled) override { calls.add("isp {}", enabled); }
  void set_hand_scale_factor(float factor) override { calls.add("scale {}", factor); }
};

// Unknown ids fail in the way each method's signature allows: of() gives nullopt, known() gives
// false and require() throws. Handlers have to turn all three into an answer.
struct CoreWithADevice : ICoreLayer {
  explicit CoreWithADevice(Calls& calls) : calls(calls) {}
  Calls& calls;
  // Clearing plugged takes away the default device; clearing records makes stopRecording return an
  // empty list. They are atomic because a test changes them while the host is running.
  std::atomic<bool> plugged{true}, records{true};

  static bool known(uint32_t id) { return id == the_device; }
  static void require(uint32_t id) {
    if (!known(id)) throw std::runtime_error(fmt::format("Could not find tracking runner with id: {}", id));
  }
  template <typename Value>
  static std::optional<Value> of(uint32_t id, Value value) {
    return known(id) ? std::optional(value) : std::nullopt;
  }

  std::shared_ptr<CoreEventOut> get_next_event(std::chrono::milliseconds) override { return nullptr; }
  void push_event(std::shared_ptr<CoreEventIn>) override {}
  std::optional<uint32_t> getDefaultDeviceId() override { return plugged ? std::optional(the_device) : std::nullopt; }

  std::optional<double> getGain(uint32_t id) override { return of(id, 2.5); }
  // The comma operator notes the call first and then returns known(id), so a call for an unknown
  // device is noted and refused. The one-line setters below work the same way.
  bool setGain(uint32_t id, double gain) override { return calls.add("gain {} {}", id, gain), known(id); }
  std::optional<int64_t> getExposure(uint32_t id) override { return of(id, int64_t{8000}); }
  // A value of 1 stands for a core that throws. The note is made before the exception, so
  // "exposure 2 1 false" remains even though the request fails.
  bool setExposure(uint32_t id, int64_t nanoseconds, bool force) override {
    calls.add("exposure {} {} {}", id, nanoseconds, force);
    if (nanoseconds == 1) throw std::runtime_error("too short");
    return known(id);
  }
  std::optional<int64_t> getPulseWidth(uint32_t id) override { return of(id, int64_t{100}); }
  bool setPulseWidth(uint32_t id, int64_t nanoseconds) override {
    return calls.add("pulse {} {}", id, nanoseconds), known(id);
  }
  std::optional<double> getFPS(uint32_t id) override { return of(id, 90.5); }
  bool setFPS(uint32_t id, double fps) override { return calls.add("fps {} {}", id, fps), known(id); }
  bool setImmersed(uint32_t id, bool immersed) override { return calls.add("immersed {} {}", id, immersed), known(id); }

  // Of the sixteen elements only row 1, column 3 is noted, the move along the second axis. That is
  // enough to tell columns from rows.
  bool setDeviceTransform(uint32_t id, const Matrix4f& transform, int32_t origin) override {
    return calls.add("transform {} {} {}", id, transform(1, 3), origin), known(id);
  }
  bool unsetDeviceTransform(uint32_t id) override { return calls.add("no transform {}", id), known(id); }
  // The values cover a fraction, a negative, a number too small for six decimals and one that is
  // not a number; the quotation mark in the name needs escaping.
  std::shared_ptr<const Calibration> getCalibration(uint32_t id) override {
    return known(id) ? std::make_shared<FlatCalibration>(std::vector<float>{1.5f, 0, -2, 0.0000001f, NAN}, "fi\"sh") : nullptr;
  }
  MountCorrection getMountCorrection() override { return MountCorrection(true, 5.0f); }
  void setMountCorrection(const MountCorrection& update) override { calls.add("mount {}", update.ToValue().ToString()); }

  // Both hint getters ignore the id, so the refusal of an unknown device in GetHints cannot come
  // from them. The order "b", "a" shows that the answer is not sorted.
  std::vector<std::string> getRequestedHints(uint32_t) override { return {"b", "a"}; }
  std::vector<std::string> getActiveHints(uint32_t) override { return {"a"}; }
  std::vector<Model> getModelInfo(uint32_t id) override {
    if (!known(id)) return {};
    return {Model("hands-12.zdat", 12, "small", 2, {384, 384}, "fisheye", false, false, std::nullopt)};
  }
  std::vector<Model> getCandidateModels(uint32_t id, std::optional<TrackingMode> mode) override {
    calls.add("candidates {} {}", id, to_string(mode));
    if (!known(id)) throw std::invalid_argument(fmt::format("No such device: {}", id));
    return {};
  }
  bool setModel(uint32_t id, const std::string& name) override {
    calls.add("model {} {}", id, name);
    if (name.empty()) throw std::runtime_error("Model name is empty");
    return known(id);
  }
  std::optional<std::pair<float, float>> getHandConfidences(uint32_t) override { return std::nullopt; }
  void SetClassifierThresholds(uint32_t, float, float) override { calls.add("thresholds"); }

  // The id is checked before the note, so a start on an unknown device leaves no trace in the
  // calls. Unset options are written as "-" or 999, which keeps them apart from values the handler
  // filled in, such as 100 frames.
  void startRecording(uint32_t id, const RecordingSettings& settings, bool pause_tracking) override {
    require(id);
    calls.add("record {} {} {} {} {} {} {}", id, settings.format, settings.recording_filename.value_or("-"),
              settings.calibration_filepath.value_or("-"), settings.num_frames.value_or(999), settings.repeat_recording,
              pause_tracking);
  }
  bool isRecording(uint32_t id) override { return require(id), true; }
  // The stop is noted even when nothing was recorded. Two recordings are returned otherwise, so
  // that a test can see which of them the top level of the answer repeats.
  std::vector<RecordingInfo> stopRecording(uint32_t id) override {
    require(id);
    calls.add("stop {}", id);
    if (!records) return {};
    return {{7, "/r/a.bin"}, {8, "/r/b.bin"}};
  }

  // A missing correction is written as -1. The size check comes last, so a request with no models
  // still leaves "multi 0" before it throws.
  void enableMultiModelMode(uint32_t id, const std::vector<MultiModelRequest>& models) override {
    calls.add("multi {}", id);
    for (const auto& [name, correction] : models) calls.add("{} {}", name, correction ? *correction + 0 : -1);
    if (models.size() < 2) throw std::runtime_error("More than one model required for multi-model mode");
  }
  void disableMultiModelMode() override { throw std::runtime_error("Multi-model model is not active"); }
};

// GetDevice makes a new stub on every call, so a change made to one returned device is not seen
// through the next. GetDevices stays empty although GetDeviceIds lists the device.
struct DevicesWithOne : IDeviceLayer {
  std::vector<uint32_t> GetDeviceIds() const override { return {the_device}; }
  std::shared_ptr<CaptureDevice> GetDevice(uint32_t id) const override {
    return id == the_device ? std::make_shared<StubUvcDevice>() : nullptr;
  }
  std::unordered_map<uint32_t, std::shared_ptr<CaptureDevice>> GetDevices() const override { return {}; }
  uint32_t NextDeviceId() override { return 3; }
  void AddListener(DeviceUpdateListener*) override {}
  void RemoveListener(DeviceUpdateListener*) override {}
  bool RebootDevice(uint32_t id) override { return id == the_device; }
};

}  // namespace zell
