// A client layer without any device, for tests that replace parts of it.
#pragma once

#include "server/client_layer/IClientLayer.h"

namespace zell {

// Gives fixed, neutral answers, so that a test overrides just the methods it is about. Setters
// drop their value and getters don't follow them: after set_allow_images(false), get_allow_images
// still returns true.
struct ClientLayerStub : IClientLayer {
  // Returns null at once instead of waiting for the timeout, so a loop that polls this without a
  // pause of its own would spin.
  std::shared_ptr<ClientEventOut> get_next_event(std::chrono::milliseconds) override { return nullptr; }
  void wake() override {}
  void push_event(std::shared_ptr<ClientEventIn>) override {}
  std::vector<DeviceSummary> get_devices() override { return {}; }
  // Empty for any id, in keeping with the empty device list.
  std::optional<DeviceDetails> get_device_info(uint32_t) override { return std::nullopt; }
  bool get_allow_images() override { return true; }
  void set_allow_images(bool) override {}
  std::optional<CameraOrientation> get_camera_orientation(uint32_t) override { return std::nullopt; }
  bool set_camera_orientation(uint32_t, CameraOrientation) override { return false; }
  bool get_paused() override { return false; }
  void set_paused(bool) override {}
  void set_model_evaluation_paused(bool) override {}
  MaskConfig get_image_mask(uint32_t) override { return {}; }
  void set_image_mask(uint32_t, const MaskConfig&) override {}
  bool get_autoexposure_enabled(TrackingMode) override { return true; }
  void set_autoexposure_enabled(TrackingMode, bool) override {}
  void set_frame_subtraction(bool) override {}
  std::optional<bool> get_frame_subtraction() override { return std::nullopt; }
  void set_isp_enabled(bool) override {}
  bool get_isp_enabled() override { return false; }
  void set_hand_scale_factor(float) override {}
  // Multiplying by 1 leaves sizes unchanged, where a zero would make hands vanish.
  float get_hand_scale_factor() override { return 1; }
};

}  // namespace zell
