#include "server/handlers/CaptureSettingsMessageHandler.h"

#include "server/handlers/Nanoseconds.h"
#include "server/handlers/ParseDeviceTransform.h"

namespace zell {
namespace {

int32_t device_id(const JsonValue& payload) {
  return payload.Get("device_id", 0);
}

// The reply to a setter whose failure may also come as an exception.
template <typename Setter>
void set_or_refuse(const Setter& set, const char* refusal, const std::string& failure) {
  bool done;
  try {
    done = set();
  } catch (const std::exception& error) {
    throw Refusal(failure + error.what());
  }
  RefuseUnless(done, refusal);
}

void set_fps(ICoreLayer& core, const JsonValue& payload) {
  const double fps = payload.Get("fps", 0.0);
  RefuseUnless(fps != 0, "Could not set FPS - value requested may be zero / value requested may not be a number");
  set_or_refuse([&] { return core.setFPS(device_id(payload), fps); },
                "Could not set FPS - may have failed / may not be available for this device.", "Failed to set FPS: ");
}

void set_device_transform(ICoreLayer& core, const JsonValue& payload) {
  const JsonValue* member = payload.Find("device_transform");
  const JsonValue::Array values = member ? member->GetArray() : JsonValue::Array();
  const uint32_t origin = payload.Get("transform_origin", 0u);
  RefuseUnless(origin <= OriginCamZero, "Falied to set device transform: tracking origin out of range");
  RefuseUnless(core.setDeviceTransform(device_id(payload), ParseDeviceTransform(values), static_cast<int32_t>(origin)),
               "Failed to set device transform");
}

}  // namespace

CaptureSettingsMessageHandler::CaptureSettingsMessageHandler(ICoreLayer* core) : RequestHandler("Settings handler") {
  on("GetGain", [=](const JsonValue& payload) {
    const int32_t id = device_id(payload);
    return JsonValue::Hash{{"gain", ValueOrRefuse(core->getGain(id), "Could not get gain.")}, {"device_id", id}};
  });
  on("SetGain", [=](const JsonValue& payload) {
    RefuseUnless(core->setGain(device_id(payload), payload.Get("gain", 0.0)), "Failed to set gain");
  });
  on("GetExposure", [=](const JsonValue& payload) {
    const int32_t id = device_id(payload);
    return JsonValue::Hash{{"exposure", ValueOrRefuse(core->getExposure(id), "Could not get exposure.")},
                           {"device_id", id}};
  });
  on("SetExposure", [=](const JsonValue& payload) {
    const auto set = [&] {
      return core->setExposure(device_id(payload), Nanoseconds(payload.Get("exposure", uint64_t{0})),
                               payload.Get("force", false));
    };
    set_or_refuse(set, "Failed to set exposure", "Failed to set exposure: ");
  });
  on("GetPulseWidth", [=](const JsonValue& payload) {
    return ValueOrRefuse(core->getPulseWidth(device_id(payload)),
                         "Could not get LED pulse width - may have failed / may not be available for this device.");
  });
  on("SetPulseWidth", [=](const JsonValue& payload) {
    RefuseUnless(core->setPulseWidth(device_id(payload), Nanoseconds(payload.Get("width", uint64_t{0}))),
                 "Could not set LED pulse width - may have failed / may not be available for this device.");
  });
  on("GetFPS", [=](const JsonValue& payload) {
    const int32_t id = device_id(payload);
    const double fps =
        ValueOrRefuse(core->getFPS(id), "Could not get FPS - may have failed / may not be available for this device.");
    return JsonValue::Hash{{"fps", fps}, {"device_id", id}};
  });
  on("SetFPS", [=](const JsonValue& payload) { set_fps(*core, payload); });
  on("SetImmersed", [=](const JsonValue& payload) {
    RefuseUnless(core->setImmersed(device_id(payload), payload.Get("is_immersed", true)),
                 "Immersed / Passthrough switch not supported for this device");
  });

  on("SetDeviceTransform", [=](const JsonValue& payload) { set_device_transform(*core, payload); });
  on("UnsetDeviceTransform", [=](const JsonValue& payload) {
    RefuseUnless(core->unsetDeviceTransform(device_id(payload)), "Failed to unset device transform");
  });
  on("GetMountCorrection", [=] { return core->getMountCorrection().ToValue(); });
  on("SetMountCorrection",
     [=](const JsonValue& payload) { core->setMountCorrection(MountCorrection::FromValue(payload)); });
  on("GetTiltHMDMountCorrection", [=] {
    return JsonValue::Hash{{"tilt_correction", core->getMountCorrection().IsEnabled()}};
  });
  on("SetTiltHMDMountCorrection", [=](JsonValue payload) {
    if (payload.IsHash()) payload["enabled"] = payload.Get("tilt_correction", false);
    core->setMountCorrection(MountCorrection::FromValue(payload));
  });
}

}  // namespace zell
