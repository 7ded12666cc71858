/*
 * Holds the settings in memory behind one mutex and writes changes to a JSON file on a thread of
 * its own. The constructor reads the file before that thread starts. Each setter changes the
 * values and raises a counter; the thread then copies the values under the lock, writes them
 * without it and notes the count it has saved, for which wait_until_saved waits. Cameras are kept
 * by serial number, and one without a record gets defaults that are read from the file but not
 * written by save.
 */
#include "server/client_layer/ClientConfig.h"

#include <cmath>
#include <exception>
#include <fstream>
#include <utility>

#include "foundation/config/SettingsFile.h"
#include "foundation/log/Logger.h"

namespace zell {
namespace {

// Numbers outside of 0 to 1 go to the nearer end, what is no number to 1.
float ReadFraction(const JsonValue& object, const std::string& key) {
  const float fraction = object.Get(key, 0.0f);
  if (fraction <= 0) return 0;
  // NaN fails both comparisons and so ends up here as 1, where std::clamp would hand it on. 1.7
  // gives 1, -0.2 gives 0, and so does a missing key.
  return fraction < 1 ? fraction : 1;
}

// The prefix "default_" leads to "default_lower_mask_fraction", an empty one to
// "lower_mask_fraction". The key of the grey level does not follow this pattern and is passed
// whole.
MaskConfig ReadMask(const JsonValue& object, const std::string& prefix, const char* grey_level) {
  return {.lower = ReadFraction(object, prefix + "lower_mask_fraction"),
          .upper = ReadFraction(object, prefix + "upper_mask_fraction"),
          .left = ReadFraction(object, prefix + "left_mask_fraction"),
          .right = ReadFraction(object, prefix + "right_mask_fraction"),
          .grey_level = object.Get(grey_level, 0)};
}

std::vector<std::string> ReadHints(const JsonValue& document, const char* key) {
  std::vector<std::string> hints;
  if (const JsonValue* list = document.Find(key))
    for (const JsonValue& hint : list->GetArray()) hints.push_back(hint.AsString());
  return hints;
}

// No value stands for a mode that was not chosen, which differs from each real mode: save then
// leaves the key out.
std::optional<TrackingMode> ReadTrackingMode(const JsonValue* value) {
  return value ? TrackingModeFromString(value->AsString()) : std::nullopt;
}

// Whatever else the file held in this place gives way to an empty object, so that keys can be set
// in it. An object stays as it is, with the keys this class does not know.
JsonValue& AsObject(JsonValue& value) {
  if (!value.IsHash()) value = JsonValue::Hash();
  return value;
}

void WriteMask(JsonValue& camera, const MaskConfig& mask) {
  camera["lower_mask_fraction"] = double{mask.lower};
  camera["upper_mask_fraction"] = double{mask.upper};
  camera["left_mask_fraction"] = double{mask.left};
  camera["right_mask_fraction"] = double{mask.right};
  camera["grey_level"] = mask.grey_level;
}

// Hands would vanish under any other factor.
float FiniteFactor(float factor) {
  return std::isfinite(factor) ? factor : 1;
}

}  // namespace

ClientConfig::ClientConfig(std::filesystem::path path) : path_(std::move(path)) {
  std::ifstream file(path_);
  JsonValue document;
  JsonValue::Read(file, document);
  values_ = read(document);
  // The stream is not good after a missing file, but also once reading has met the end of the
  // file. The values just read are then written at once, on this thread.
  if (!file.good()) save(values_);
  // Comes last because the thread uses the path, the values and the counters. Up to here nobody
  // else can see them, so no lock is needed.
  saver_ = std::jthread([this](const std::stop_token& stop) { save_changes(stop); });
}

// The jthread's destructor asks save_changes to stop and joins it. Members go in reverse order of
// declaration, so saver_ has to be declared after everything that thread uses.
ClientConfig::~ClientConfig() = default;

// ---- The file ----

ClientConfig::Values ClientConfig::read(const JsonValue& document) {
  // A fresh set of values supplies the fallback for each missing key. Hints and camera defaults
  // are not part of it: they go straight into members, since save does not write them.
  Values values;
  values.allow_pause_resume = document.Get("allow_pause_resume", values.allow_pause_resume);
  values.allow_images = document.Get("allow_images", values.allow_images);
  values.paused = document.Get("paused", values.paused);
  values.auto_exposure_hmd = document.Get("auto_exposure_hmd_enabled", values.auto_exposure_hmd);
  values.auto_exposure_desktop = document.Get("auto_exposure_desktop_enabled", values.auto_exposure_desktop);
  values.auto_exposure_screentop = document.Get("auto_exposure_screentop_enabled", values.auto_exposure_screentop);
  values.isp_enabled = document.Get("isp_enabled", values.isp_enabled);
  values.hand_scale_factor = FiniteFactor(document.Get("scale_factor", values.hand_scale_factor));
  if (const JsonValue* enabled = document.Find("frame_subtraction")) values.frame_subtraction = enabled->AsBool();
  ZELL_LOG(console, info,
           "Config Loaded, allow pause-resume {}, allow images {}, paused {}, autoexposure enabled for mode: HMD {}, "
           "Desktop {}, Screentop {} hand scale factor {}",
           values.allow_pause_resume, values.allow_images, values.paused, values.auto_exposure_hmd,
           values.auto_exposure_desktop, values.auto_exposure_screentop, values.hand_scale_factor);
  default_hints_ = ReadHints(document, "default_hints");
  mandatory_hints_ = ReadHints(document, "mandatory_hints");
  // Must come before the cameras, as read_camera falls back on the default orientation.
  read_default_camera(document);
  if (const JsonValue* cameras = document.Find("cameras"))
    for (const auto& [serial_number, camera] : cameras->GetHash())
      values.cameras[serial_number] = read_camera(serial_number, camera);
  return values;
}

void ClientConfig::read_default_camera(const JsonValue& document) {
  if (const JsonValue* orientation = document.Find("default_camera_orientation")) {
    try {
      // When this throws, nothing is assigned and the orientation keeps its initial value.
      default_camera_.orientation = CameraOrientationFromString(orientation->AsString());
    } catch (const std::runtime_error&) {
      ZELL_LOG(console, error, "Invalid default_camera_orientation, setting default camera orientation to normal");
    }
  }
  default_camera_.tracking_mode = ReadTrackingMode(document.Find("default_tracking_mode"));
  const MaskConfig& mask = default_camera_.mask = ReadMask(document, "default_", "default_mask_grey_level");
  if (mask != MaskConfig())
    ZELL_LOG(console, info, "Setting default image masks to: lower: {}, upper: {}, left: {}, right: {}, grey: {}",
             mask.lower, mask.upper, mask.left, mask.right, mask.grey_level);
}

ClientConfig::CameraRecord ClientConfig::read_camera(const std::string& serial_number, const JsonValue& camera) const {
  // Missing keys get the initial values of a record, not the camera defaults. With a default lower
  // mask of 0.2, a camera listed with nothing but its fps has a lower mask of 0. Only an
  // orientation that cannot be read takes the default one.
  CameraRecord record;
  record.mask = ReadMask(camera, "", "grey_level");
  record.tracking_mode = ReadTrackingMode(camera.Find("tracking_mode"));
  if (const JsonValue* fps = camera.Find("fps")) record.fps = fps->AsDouble();
  if (const JsonValue* orientation = camera.Find("camera_orientation")) {
    try {
      record.orientation = CameraOrientationFromString(orientation->AsString());
    } catch (const std::runtime_error&) {
      ZELL_LOG(console, error, "Invalid camera_orientation, setting default camera orientation");
      record.orientation = default_camera_.orientation;
    }
  }
  ZELL_LOG(console, info, "Camera {}: camera orientation {}, tracking mode {}, masks {} {} {} {} grey {}, fps {}",
           serial_number, to_string(record.orientation),
           record.tracking_mode ? to_string(*record.tracking_mode) : "Default (unset)", record.mask.lower,
           record.mask.upper, record.mask.left, record.mask.right, record.mask.grey_level,
           record.fps ? fmt::format("{} (altered)", *record.fps) : "Device Default (unaltered)");
  return record;
}

// A failure ends in the log and does not reach the caller. The saver thread therefore counts the
// attempt as done and writes again after the next change.
void ClientConfig::save(const Values& values) const try {
  // Touches only the keys named here, so hints and camera defaults in the same settings are left
  // alone.
  const bool had_settings = ChangeSettingsFile(path_, [&values](JsonValue::Hash& settings) {
    settings["allow_pause_resume"] = values.allow_pause_resume;
    settings["allow_images"] = values.allow_images;
    settings["paused"] = values.paused;
    settings["auto_exposure_hmd_enabled"] = values.auto_exposure_hmd;
    settings["auto_exposure_desktop_enabled"] = values.auto_exposure_desktop;
    settings["auto_exposure_screentop_enabled"] = values.auto_exposure_screentop;
    settings["isp_enabled"] = values.isp_enabled;
    settings["scale_factor"] = double{values.hand_scale_factor};
    // Left out while unset, so that the next start finds it unset as well.
    if (values.frame_subtraction) settings["frame_subtraction"] = *values.frame_subtraction;
    settings.erase("auto_exposure_enabled");  // of older servers, for all modes at once
    JsonValue& cameras = AsObject(settings["cameras"]);
    for (const auto& [serial_number, record] : values.cameras) {
      JsonValue& camera = AsObject(cameras[serial_number]);
      camera["camera_orientation"] = to_string(record.orientation);
      WriteMask(camera, record.mask);
      if (record.tracking_mode) camera["tracking_mode"] = to_string(*record.tracking_mode);
      if (record.fps) camera["fps"] = *record.fps;
    }
    return true;
  });
  if (!had_settings) ZELL_LOG(console, info, "Config file missing or corrupt, resetting to default values");
} catch (const std::exception& error) {
  ZELL_LOG(console, error, "Failed to save configuration, error: {}", error.what());
}

void ClientConfig::save_changes(const std::stop_token& stop) {
  MutexLock lock(mutex_);
  const auto has_changes = [this]() ZELL_REQUIRES(mutex_) { return changes_ != saved_changes_; };
  // After a stop request the wait returns whether changes are left, so the last ones are still
  // written before the thread ends.
  while (changed_.wait(lock, stop, has_changes)) {
    const Values values = values_;
    const uint64_t changes = changes_;
    // Getters and setters need not wait for the disk while the copy is written.
    lock.unlock();
    save(values);
    lock.lock();
    // The count belongs to the copy, not to the present values. If change 5 is being written when
    // 6 and 7 arrive, 5 is noted here, the wait sees 7 and one more write covers both.
    saved_changes_ = changes;
    changed_.notify_all();
  }
}

// The caller holds the mutex and has already changed the values; otherwise the saver could count a
// change it did not copy.
void ClientConfig::mark_changed() {
  ++changes_;
  // The saver and the callers of wait_until_saved share this condition, so waking just one could
  // wake the wrong one.
  changed_.notify_all();
}

void ClientConfig::wait_until_saved() {
  MutexLock lock(mutex_);
  // Only changes made before the call count, so a steady stream of later ones cannot hold the
  // caller up. The saved count may jump from 4 to 7, past a wanted 5, hence the comparison with >=
  // below.
  const uint64_t wanted = changes_;
  changed_.wait(lock, [this, wanted]() ZELL_REQUIRES(mutex_) { return saved_changes_ >= wanted; });
}

// ---- For all devices ----

template <typename T>
T ClientConfig::get(T Values::*member) const {
  const MutexLock lock(mutex_);
  return values_.*member;
}

// An equal value returns early and causes no write to the disk.
template <typename T>
void ClientConfig::set(T Values::*member, const T& value) {
  const MutexLock lock(mutex_);
  if (values_.*member == value) return;
  values_.*member = value;
  mark_changed();
}

bool ClientConfig::allow_pause_resume() const {
  return get(&Values::allow_pause_resume);
}

void ClientConfig::set_allow_pause_resume(bool allowed) {
  set(&Values::allow_pause_resume, allowed);
}

bool ClientConfig::allow_images() const {
  return get(&Values::allow_images);
}

void ClientConfig::set_allow_images(bool allowed) {
  set(&Values::allow_images, allowed);
}

bool ClientConfig::paused() const {
  return get(&Values::paused);
}

void ClientConfig::set_paused(bool paused) {
  set(&Values::paused, paused);
}

bool ClientConfig::isp_enabled() const {
  return get(&Values::isp_enabled);
}

void ClientConfig::set_isp_enabled(bool enabled) {
  set(&Values::isp_enabled, enabled);
}

float ClientConfig::hand_scale_factor() const {
  return get(&Values::hand_scale_factor);
}

void ClientConfig::set_hand_scale_factor(float factor) {
  {
    const MutexLock lock(mutex_);
    values_.hand_scale_factor = FiniteFactor(factor);
    mark_changed();  // also without a change
  }
  ZELL_LOG(console, info, "Setting hand scale factor to: {}", factor);
}

std::optional<bool> ClientConfig::frame_subtraction() const {
  return get(&Values::frame_subtraction);
}

void ClientConfig::set_frame_subtraction(bool enabled) {
  const MutexLock lock(mutex_);
  // There is no way back to unset: from now on save writes the key.
  values_.frame_subtraction = enabled;
  mark_changed();  // also without a change
}

// Picks the field for a mode, so that reading and writing share one switch. Null for a number that
// is no mode: the getter then logs it and returns false, the setter does nothing.
bool ClientConfig::Values::*ClientConfig::auto_exposure_of(TrackingMode mode) {
  switch (mode) {
    case TrackingMode::Hmd:
      return &Values::auto_exposure_hmd;
    case TrackingMode::Desktop:
      return &Values::auto_exposure_desktop;
    case TrackingMode::Screentop:
      return &Values::auto_exposure_screentop;
  }
  return nullptr;
}

bool ClientConfig::autoexposure_enabled(TrackingMode mode) const {
  if (const auto member = auto_exposure_of(mode)) return get(member);
  ZELL_LOG(console, error, "Invalid tracking mode: {}", static_cast<int32_t>(mode));
  return false;
}

void ClientConfig::set_autoexposure_enabled(TrackingMode mode, bool enabled) {
  if (const auto member = auto_exposure_of(mode)) set(member, enabled);
}

// ---- For one camera ----

ClientConfig::CameraRecord ClientConfig::find_camera(const std::string& serial_number) const {
  const auto found = values_.cameras.find(serial_number);
  return found == values_.cameras.end() ? default_camera_ : found->second;
}

ClientConfig::CameraRecord ClientConfig::camera(const std::string& serial_number) const {
  const MutexLock lock(mutex_);
  return find_camera(serial_number);
}

template <typename T>
void ClientConfig::set_for_camera(const std::string& serial_number, T CameraRecord::*member, const T& value) {
  const MutexLock lock(mutex_);
  // Not camera(), which would lock the mutex a second time. The first change to an unknown camera
  // stores the defaults along with it: after set_fps its orientation and mask are fixed, too, and
  // later edits to the defaults in the file no longer reach it. A value equal to the default
  // stores nothing.
  CameraRecord record = find_camera(serial_number);
  if (record.*member == value) return;
  record.*member = value;
  values_.cameras[serial_number] = record;
  mark_changed();
}

CameraOrientation ClientConfig::camera_orientation(const std::string& serial_number) const {
  return camera(serial_number).orientation;
}

void ClientConfig::set_camera_orientation(const std::string& serial_number, CameraOrientation orientation) {
  set_for_camera(serial_number, &CameraRecord::orientation, orientation);
}

MaskConfig ClientConfig::image_mask(const std::string& serial_number) const {
  return camera(serial_number).mask;
}

void ClientConfig::set_image_mask(const std::string& serial_number, const MaskConfig& mask) {
  set_for_camera(serial_number, &CameraRecord::mask, mask);
}

// The default mode serves only cameras without a record; a record without a mode gives no value.
std::optional<TrackingMode> ClientConfig::tracking_mode(const std::string& serial_number) const {
  return camera(serial_number).tracking_mode;
}

void ClientConfig::set_tracking_mode(const std::string& serial_number, TrackingMode mode) {
  // Wrapped because the template deduces its type from the member and from the value, and both
  // must be the same optional.
  set_for_camera(serial_number, &CameraRecord::tracking_mode, std::optional(mode));
}

// read_default_camera reads no frame rate, so the file can give one only to a camera it lists.
std::optional<double> ClientConfig::fps(const std::string& serial_number) const {
  return camera(serial_number).fps;
}

void ClientConfig::set_fps(const std::string& serial_number, double fps) {
  set_for_camera(serial_number, &CameraRecord::fps, std::optional(fps));
}

}  // namespace zell
