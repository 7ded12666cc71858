#include "server/handlers/HandTrackerMessageHandler.h"

#include "foundation/metrics/StatsCounter.h"
#include "server/handlers/GroundTruth.h"

namespace zell {
namespace {

// Nanoseconds of the latest run of any evaluator.
uint64_t evaluator_duration(const std::string& phase = "") {
  return StatsCounter::instance().value("evaluator::duration" + phase);
}

// Before the stages, each stage, after them.
JsonValue evaluator_phases() {
  JsonValue::Array stages;
  while (const uint64_t duration = evaluator_duration("::stages::" + std::to_string(stages.size())))
    stages.push_back(duration);
  return JsonValue::Array{evaluator_duration("::setup"), std::move(stages), evaluator_duration("::cleanup")};
}

std::optional<TrackingMode> mode_in(const JsonValue& payload) {
  return TrackingModeFromString(payload.Get("tracking_mode", std::string()));
}

void set_auto_exposure(IClientLayer& clients, const JsonValue& payload) {
  const JsonValue* value = payload.Find("value");
  if (payload.Find("tracking_mode")) {
    const auto mode = mode_in(payload);
    if (mode && value) clients.set_autoexposure_enabled(*mode, value->AsBool());
    return;
  }
  const bool enabled = value ? value->AsBool() : payload.AsBool();
  for (const TrackingMode mode : {TrackingMode::Desktop, TrackingMode::Screentop, TrackingMode::Hmd})
    clients.set_autoexposure_enabled(mode, enabled);
}

JsonValue get_auto_exposure(IClientLayer& clients, const DiagnosticMessage& request) {
  if (!request.HasPayload()) return clients.get_autoexposure_enabled(TrackingMode::Hmd);
  JsonValue payload = request.GetPayload();
  if (payload.IsHash())
    payload["value"] = clients.get_autoexposure_enabled(mode_in(payload).value_or(TrackingMode::Hmd));
  return payload;
}

void pause_model_evaluation(IClientLayer& clients, const DiagnosticMessage& request) try {
  const JsonValue paused = request.GetPayload();
  if (paused.kind() != JsonValue::Kind::Bool) throw std::exception();
  clients.set_model_evaluation_paused(paused.AsBool());
} catch (const std::exception&) {
  throw Refusal("payload is not a boolean.");
}

}  // namespace

HandTrackerMessageHandler::HandTrackerMessageHandler(IClientLayer* clients)
    : RequestHandler("HandTrackerMessageHandler") {
  on("GetEvaluatorDuration", [] { return evaluator_duration(); });
  on("GetEvaluatorDurationStages", evaluator_phases);
  on("SetGroundTruth", CheckGroundTruth);
  on("SetAutoExposureEnabled", [=](const JsonValue& payload) { set_auto_exposure(*clients, payload); });
  on("GetAutoExposureEnabled", [=](const DiagnosticMessage& request) { return get_auto_exposure(*clients, request); });
  on("SetModelEvaluationPaused", [=](const DiagnosticMessage& request) { pause_model_evaluation(*clients, request); });
}

}  // namespace zell
