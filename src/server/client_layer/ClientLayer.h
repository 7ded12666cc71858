// Stands between the devices and the client applications.
#pragma once

#include <filesystem>
#include <thread>

#include "foundation/events/EventQueue.h"
#include "foundation/paths/Directories.h"
#include "foundation/threads/Mutex.h"
#include "server/client_layer/ClientBroadcaster.h"
#include "server/client_layer/ClientConfig.h"
#include "server/client_layer/ClientRegistry.h"
#include "server/client_layer/IClientLayer.h"
#include "server/core_layer/ICoreLayer.h"

namespace zell {

// A thread of its own handles what clients ask and devices report, one event at a time.
class ClientLayer : public IClientLayer {
 public:
  // The core layer outlives this one. Throws what ClientConfig throws.
  explicit ClientLayer(ICoreEvents& core, std::filesystem::path settings = GetHandTrackerConfigPath());
  ~ClientLayer() override;

  void start();
  // What has not been handled yet waits for the next start.
  void stop();

  std::shared_ptr<ClientEventOut> get_next_event(std::chrono::milliseconds timeout) override;
  void wake() override { client_out_.wake(); }
  void push_event(std::shared_ptr<ClientEventIn> event) override;

  std::vector<DeviceSummary> get_devices() override;
  std::optional<DeviceDetails> get_device_info(uint32_t device_id) override;
  bool get_allow_images() override;
  void set_allow_images(bool allowed) override;
  std::optional<CameraOrientation> get_camera_orientation(uint32_t device_id) override;
  bool set_camera_orientation(uint32_t device_id, CameraOrientation orientation) override;
  bool get_paused() override;
  void set_paused(bool paused) override;
  void set_model_evaluation_paused(bool paused) override;
  MaskConfig get_image_mask(uint32_t device_id) override;
  void set_image_mask(uint32_t device_id, const MaskConfig& mask) override;
  bool get_autoexposure_enabled(TrackingMode mode) override;
  void set_autoexposure_enabled(TrackingMode mode, bool enabled) override;
  void set_frame_subtraction(bool enabled) override;
  std::optional<bool> get_frame_subtraction() override;
  void set_isp_enabled(bool enabled) override;
  bool get_isp_enabled() override;
  void set_hand_scale_factor(float factor) override;
  float get_hand_scale_factor() override;

 private:
  void worker(const std::stop_token& stop);
  template <typename Event>
  void handle(const Event& event) ZELL_EXCLUDES(mutex_);
  void dispatch(const ClientEventIn& event) ZELL_REQUIRES(mutex_);
  void dispatch(const CoreEventOut& event) ZELL_REQUIRES(mutex_);
  std::optional<std::string> serial_number(uint32_t device_id) ZELL_EXCLUDES(mutex_);
  template <typename Fill>
  void configure_all(Fill fill) ZELL_EXCLUDES(mutex_);

  ICoreEvents& core_;
  EventQueue<ClientEventOut> client_out_{"client_out"};
  EventQueue<ClientEventIn> client_in_{"client_in"};
  ClientConfig config_;
  Mutex mutex_;
  ClientRegistry registry_ ZELL_GUARDED_BY(mutex_);
  ClientBroadcaster broadcaster_ ZELL_GUARDED_BY(mutex_);
  int failures_ = 0;  // of the worker, in a row
  std::jthread worker_thread_;
};

}  // namespace zell
