#include "server/handlers/MultiModelMessageHandler.h"

#include <fmt/format.h>

#include "server/handlers/DescribeModels.h"

using zell::GetOptional;
using zell::ICoreLayer;
using zell::JsonValue;
using zell::Refusal;

namespace kr {
namespace {

// The reply tells which device will carry which model.
JsonValue start_multi_model_mode(ICoreLayer& core, JsonValue payload) {
  const JsonValue* member = payload.Find("models");
  JsonValue::Array models = member ? member->GetArray() : JsonValue::Array();
  std::vector<ICoreLayer::MultiModelRequest> requests;
  for (JsonValue& model : models) {
    JsonValue& serial_number = model["serial_number"];
    const ICoreLayer::MultiModelRequest& request = requests.emplace_back(ICoreLayer::MultiModelRequest{
        model.Require("model_name").AsString(), GetOptional<bool>(model, "bone_length_correction")});
    serial_number = zell::VirtualSerialNumber(request.model_name, request.bone_length_correction);
  }
  const int32_t id = payload.Get("device_id", 0);
  if (payload.IsHash()) payload["models"] = std::move(models);
  core.enableMultiModelMode(id, requests);
  return payload;
}

JsonValue candidate_models(ICoreLayer& core, const JsonValue& payload) {
  const int32_t id = payload.Get("device_id", 0);
  const auto mode = zell::TrackingModeFromString(payload.Get("tracking_mode", std::string()));
  try {
    return JsonValue::Hash{{"candidate_models", zell::DescribeModels(core.getCandidateModels(id, mode))},
                           {"device_id", id}};
  } catch (const std::exception& error) {
    throw Refusal(error.what());
  }
}

void set_model(ICoreLayer& core, const JsonValue& payload) try {
  zell::RefuseUnless(payload.Find("device_id") != nullptr, "Expected \"device_id\" field.");
  const std::string name = payload.Get("model_name", std::string());
  if (!core.setModel(payload.Get("device_id", 0), name)) throw Refusal(fmt::format("Failed to set model {}.", name));
} catch (const Refusal&) {
  throw;
} catch (const std::exception& error) {
  throw Refusal(fmt::format("Exception caught: {}", error.what()));
}

}  // namespace

MultiModelMessageHandler::MultiModelMessageHandler(ICoreLayer* core) {
  on("StartMultiModelMode", [=](const JsonValue& payload) { return start_multi_model_mode(*core, payload); });
  on("StopMultiModelMode", [=] { core->disableMultiModelMode(); });
  on("GetCandidateModelsInfo", [=](const JsonValue& payload) { return candidate_models(*core, payload); });
  on("SetModel", [=](const JsonValue& payload) { set_model(*core, payload); });
}

}  // namespace kr
