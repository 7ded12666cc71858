// The settings that the server applies on behalf of all clients.
#pragma once

#include <cstdint>
#include <filesystem>
#include <optional>
#include <string>
#include <thread>
#include <unordered_map>
#include <vector>

#include "data/CameraOrientation.h"
#include "data/MaskConfig.h"
#include "data/TrackingMode.h"
#include "foundation/json/JsonValue.h"
#include "foundation/threads/Mutex.h"

namespace zell {

// Kept in a settings file that others use, too: their members stay as they are. The file is read once, at the start. A
// setter returns at once, and a thread writes all changes there are into the file; whoever needs them on disk calls
// `wait_until_saved`. Any thread may call.
class ClientConfig {
 public:
  // Throws a bare std::exception when "cameras" is no object or a list of hints no array.
  explicit ClientConfig(std::filesystem::path path);
  ~ClientConfig();  // saves what is left to save
  ClientConfig(const ClientConfig&) = delete;
  ClientConfig& operator=(const ClientConfig&) = delete;

  bool allow_pause_resume() const;
  void set_allow_pause_resume(bool allowed);
  bool allow_images() const;
  void set_allow_images(bool allowed);
  bool paused() const;
  void set_paused(bool paused);
  bool isp_enabled() const;
  void set_isp_enabled(bool enabled);
  float hand_scale_factor() const;  // finite
  void set_hand_scale_factor(float factor);
  std::optional<bool> frame_subtraction() const;
  void set_frame_subtraction(bool enabled);
  bool autoexposure_enabled(TrackingMode mode) const;
  void set_autoexposure_enabled(TrackingMode mode, bool enabled);

  // Of the camera with this serial number. One that nobody has changed anything for has the defaults of the file.
  CameraOrientation camera_orientation(const std::string& serial_number) const;
  void set_camera_orientation(const std::string& serial_number, CameraOrientation orientation);
  MaskConfig image_mask(const std::string& serial_number) const;
  void set_image_mask(const std::string& serial_number, const MaskConfig& mask);
  std::optional<TrackingMode> tracking_mode(const std::string& serial_number) const;
  void set_tracking_mode(const std::string& serial_number, TrackingMode mode);
  std::optional<double> fps(const std::string& serial_number) const;
  void set_fps(const std::string& serial_number, double fps);

  // For every device: hints that always hold, and those for when no client has any.
  const std::vector<std::string>& mandatory_hints() const { return mandatory_hints_; }
  const std::vector<std::string>& default_hints() const { return default_hints_; }

  // Returns when every change made before the call is in the file, or its failure in the log.
  void wait_until_saved() ZELL_EXCLUDES(mutex_);

 private:
  struct CameraRecord {
    CameraOrientation orientation = CameraOrientation::FixedNormal;
    MaskConfig mask;
    std::optional<TrackingMode> tracking_mode;
    std::optional<double> fps;

    bool operator==(const CameraRecord&) const = default;
  };
  struct Values {
    bool allow_pause_resume = true;
    bool allow_images = true;
    bool paused = false;
    bool auto_exposure_hmd = false;
    bool auto_exposure_desktop = true;
    bool auto_exposure_screentop = false;
    bool isp_enabled = true;
    float hand_scale_factor = 1;
    std::optional<bool> frame_subtraction;
    std::unordered_map<std::string, CameraRecord> cameras;
  };

  Values read(const JsonValue& document);
  void read_default_camera(const JsonValue& document);
  CameraRecord read_camera(const std::string& serial_number, const JsonValue& camera) const;
  void save(const Values& values) const;
  void save_changes(const std::stop_token& stop) ZELL_EXCLUDES(mutex_);

  template <typename T>
  T get(T Values::*member) const ZELL_EXCLUDES(mutex_);
  template <typename T>
  void set(T Values::*member, const T& value) ZELL_EXCLUDES(mutex_);
  static bool Values::*auto_exposure_of(TrackingMode mode);  // null for an unknown mode
  CameraRecord camera(const std::string& serial_number) const ZELL_EXCLUDES(mutex_);
  template <typename T>
  void set_for_camera(const std::string& serial_number, T CameraRecord::*member, const T& value) ZELL_EXCLUDES(mutex_);
  CameraRecord find_camera(const std::string& serial_number) const ZELL_REQUIRES(mutex_);
  void mark_changed() ZELL_REQUIRES(mutex_);

  const std::filesystem::path path_;
  CameraRecord default_camera_;  // these three don't change after construction
  std::vector<std::string> mandatory_hints_;
  std::vector<std::string> default_hints_;

  mutable Mutex mutex_;  // never held while the file is read or written
  Condition changed_;    // a change is to be saved, or was saved
  Values values_ ZELL_GUARDED_BY(mutex_);
  uint64_t changes_ ZELL_GUARDED_BY(mutex_) = 0;
  uint64_t saved_changes_ ZELL_GUARDED_BY(mutex_) = 0;
  std::jthread saver_;
};

}  // namespace zell
