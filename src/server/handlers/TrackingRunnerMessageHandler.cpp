#include "server/handlers/TrackingRunnerMessageHandler.h"

#include "foundation/metrics/StatsCounter.h"

namespace zell {

TrackingRunnerMessageHandler::TrackingRunnerMessageHandler() : RequestHandler("TrackingRunnerMessageHandler") {
  const auto counter = [](const char* name) { return StatsCounter::instance().value(name); };
  on("GetFrameMetrics", [=] {
    return JsonValue::Hash{{"tracking_frame_id", counter("tracking::frame_id")},
                           {"tracking_processed_frame", counter("tracking::processed_frame")},
                           {"tracking_dropped_frame", counter("tracking::dropped_frame")},
                           {"tracking_latency", counter("tracking::latency")},
                           {"tracking_input_latency", counter("tracking::input_latency")},
                           {"tracking_frame_timestamp", counter("tracking::frame_timestamp")},
                           {"tracking_framerate", counter("tracking::framerate")},
                           {"evaluator_duration", counter("evaluator::duration")}};
  });
  on("GetFramesProcessed", [=] { return counter("tracking::processed_frame"); });
  on("GetFramesDropped", [=] { return counter("tracking::dropped_frame"); });
  on("GetTrackingLatency", [=] { return counter("tracking::latency"); });
  on("GetInputLatency", [=] { return counter("tracking::input_latency"); });
  on("GetFrameTimestamp", [=] { return counter("tracking::frame_timestamp"); });
  on("GetTrackingFramerate", [=] { return counter("tracking::framerate"); });
}

}  // namespace zell
