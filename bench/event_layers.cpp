// The road of a tracked frame through the server: from the runner's report to the events for the clients.
#include <benchmark/benchmark.h>

#include <cstdlib>
#include <thread>

#include "server/client_layer/ClientLayer.h"
#include "server/core_layer/RunnerReports.h"
#include "tests/TemporaryDirectory.h"

namespace {

using namespace zell;
using namespace std::chrono_literals;

// Measures the way of a tracking frame through the event queues, beside a bare hand-over of the
// same event between two threads. ReportToClientEvents joins RunnerReports and ClientLayer through
// the queue in CoreQueues: reports go in at one end, the layer takes them out at the other, and
// the benchmark collects client events until the number of clients is reached. The device layer is
// a stub without devices. This variable's initialiser sets the log level before main starts the
// benchmarks.
[[maybe_unused]] const int quiet = setenv("LIBVESK_LOG_LEVEL", "warning", 1);

constexpr uint32_t kDevice = 1;

// The core layer's queues without its runners.
struct CoreQueues : ICoreEvents {
  // Public, so that the benchmark and RunnerReports can push into it directly while the client
  // layer draws from it through get_next_event.
  EventQueue<CoreEventOut> out{"core_out"};
  std::shared_ptr<CoreEventOut> get_next_event(std::chrono::milliseconds timeout) override { return out.pop(timeout); }
  // Drops what the client layer sends back, as there are no runners to act on it.
  void push_event(std::shared_ptr<CoreEventIn>) override {}
};

struct NoDevices : IDeviceLayer {
  std::vector<uint32_t> GetDeviceIds() const override { return {}; }
  std::shared_ptr<CaptureDevice> GetDevice(uint32_t) const override { return nullptr; }
  std::unordered_map<uint32_t, std::shared_ptr<CaptureDevice>> GetDevices() const override { return {}; }
  uint32_t NextDeviceId() override { return 0; }
  void AddListener(DeviceUpdateListener*) override {}
  void RemoveListener(DeviceUpdateListener*) override {}
  bool RebootDevice(uint32_t) override { return false; }
};

kr::TrackingHands TwoHands() {
  kr::TrackingHands hands;
  hands.hand_count = 2;
  return hands;
}

// No more than the same frame going from thread to thread twice.
void HandOverBetweenThreads(benchmark::State& state) {
  EventQueue<CoreEventOut> there("there"), back("back");
  // Declared after the queues, so it is stopped and joined before they are destroyed.
  const std::jthread other([&](const std::stop_token& stop) {
    // The short timeout of pop lets the thread look at the stop token again at least about every
    // 50 ms, even when no event comes.
    while (!stop.stop_requested())
      if (auto event = there.pop(50ms)) back.push(std::move(event));
  });
  const kr::TrackingHands hands = TwoHands();
  for (auto _ : state) {
    auto event = std::make_shared<CoreTrackingEvent>();
    event->event.hands = hands;
    there.push(std::move(event));
    // Waits for the event to return before the next one is sent, so there is at most one under
    // way.
    benchmark::DoNotOptimize(back.pop(1s));
  }
}
BENCHMARK(HandOverBetweenThreads)->UseRealTime();

// Every second client wants another origin, so the hands are transformed once or twice.
void ReportToClientEvents(benchmark::State& state) {
  const TemporaryDirectory directory;
  CoreQueues core;
  NoDevices devices;
  Config config("");
  const MountCorrectionSetting mounting(config);
  RunnerReports reports(core.out, devices, mounting);
  ClientLayer layer(core, directory.path() / "settings.json");
  layer.start();

  const auto clients = static_cast<uint32_t>(state.range(0));
  for (uint32_t id = 1; id <= clients; ++id) {
    auto client = std::make_shared<ClientConnected>(id);
    // Odd ids get true and even ids false. A single client has id 1 and so needs one kind of
    // origin, while 20 clients split into 10 and 10.
    client->device_center_origin = id % 2;
    layer.push_event(std::move(client));
  }
  // Announces the device to the layer before the first frame from it arrives.
  auto list = std::make_shared<CoreDeviceList>();
  list->devices.emplace_back().device_id = kDevice;
  core.out.push(std::move(list));
  // Takes out the events caused by the set-up until none comes for 200 ms. Left in the queue, they
  // would be taken for the answer to the first frame.
  while (layer.get_next_event(200ms)) {
  }

  const kr::TrackingHands hands = TwoHands();
  TrackingRunner::PoseContext context;
  context.origin_transforms[0] = context.origin_transforms[1] = Matrix4f::Identity() * 0.5f;
  context.device_transform = Matrix4f::Identity();
  context.tracking_mode = TrackingMode::Desktop;
  for (auto _ : state) {
    reports.onTrackingFrame(kDevice, hands, context, 90);
    // One event can serve several clients, so the ids are added up rather than the events: two
    // events with 10 ids each complete a turn for 20 clients.
    for (size_t reached = 0; reached < clients;) {
      // The cast gives null both for a timeout and for an event of another type, and either ends
      // the benchmark with an error.
      const auto event = std::dynamic_pointer_cast<const ClientTrackingEvent>(layer.get_next_event(1s));
      if (!event) return state.SkipWithError("a frame got lost");
      reached += event->client_ids.size();
    }
  }
  layer.stop();
}
BENCHMARK(ReportToClientEvents)->Arg(1)->Arg(20)->UseRealTime();

}  // namespace
