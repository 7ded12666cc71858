// The way of a camera's frame to the application, through everything that the server and the client library are made
// of, with the sample camera at its natural speed. What the network itself takes is left out of all times but its own.
#include <benchmark/benchmark.h>
#include <sys/resource.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <asio/read.hpp>
#include <asio/write.hpp>
#include <atomic>
#include <chrono>
#include <csignal>
#include <map>
#include <vector>

#include "ZellC.h"
#include "cameras/capture/fake/CaptureDevice.h"
#include "foundation/metrics/StatsCounter.h"
#include "server/client_layer/ClientLayer.h"
#include "server/core_layer/CoreLayer.h"
#include "server/network_layer/NetworkLayer.h"
#include "tests/FreePort.h"
#include "tests/StubRegistry.h"
#include "tests/TemporaryDirectory.h"
#include "tracking/evaluator/ModelStageEvaluator.h"
#include "tracking/model/ModelManager.h"
#include "wire/net/TCPAsioServer.h"

namespace {

using namespace zell;
using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;

// Runs while the program starts, before a benchmark builds a server; the variable exists just for
// this call. The 1 replaces a value already set in the environment.
[[maybe_unused]] const int quiet = setenv("LIBVESK_LOG_LEVEL", "error", 1);

constexpr int kFrames = 1000;
// About 90 frames per second.
constexpr auto kInterval = std::chrono::microseconds(11'111);

// When the latest frame passed each place. There is only one on the way at a time.
struct Passages {
  // Written by threads of the server and read by the benchmark, hence atomic. Each frame
  // overwrites the stamps of the one before.
  std::atomic<Clock::time_point> read, found, addressed;
};

class Camera : public fake::CaptureDevice {
 public:
  explicit Camera(Passages& passages) : fake::CaptureDevice(1, description()), passages_(passages) { open(); }
  std::shared_ptr<ImageFrame> read() override {
    auto frame = fake::CaptureDevice::read();
    // Taken after the base class has returned, so time spent inside its read is not counted.
    passages_.read = Clock::now();
    return frame;
  }

 private:
  static FakeDeviceDescription description() {
    FakeDeviceDescription description = MakeDefaultFakeDevice();
    description.fast_playback = false;
    return description;
  }
  Passages& passages_;
};

// One camera with the id 1 that neither comes nor goes: there is nothing to tell listeners, and
// GetDevice gives the same camera for any id.
class OneCamera : public IDeviceLayer {
 public:
  explicit OneCamera(Passages& passages) : camera_(std::make_shared<Camera>(passages)) {}
  std::vector<uint32_t> GetDeviceIds() const override { return {1}; }
  std::shared_ptr<CaptureDevice> GetDevice(uint32_t) const override { return camera_; }
  std::unordered_map<uint32_t, std::shared_ptr<CaptureDevice>> GetDevices() const override { return {{1, camera_}}; }
  uint32_t NextDeviceId() override { return 2; }
  void AddListener(DeviceUpdateListener*) override {}
  void RemoveListener(DeviceUpdateListener*) override {}
  bool RebootDevice(uint32_t) override { return false; }

 private:
  const std::shared_ptr<CaptureDevice> camera_;
};

struct MeasuredCoreLayer : CoreLayer {
  MeasuredCoreLayer(Config& config, IDeviceLayer& devices, UIThreadRegistry& registry, Passages& passages)
      : CoreLayer(config, devices, registry), passages(passages) {}
  std::shared_ptr<CoreEventOut> get_next_event(std::chrono::milliseconds timeout) override {
    auto event = CoreLayer::get_next_event(timeout);
    // The cast gives null for events of other types and also for a null event, so just tracking
    // events leave a stamp. Any time that an event has waited to be fetched counts as tracking.
    if (dynamic_cast<const CoreTrackingEvent*>(event.get())) passages.found = Clock::now();
    return event;
  }
  Passages& passages;
};

struct MeasuredClientLayer : ClientLayer {
  MeasuredClientLayer(ICoreEvents& core, const std::filesystem::path& settings, Passages& passages)
      : ClientLayer(core, settings), passages(passages) {}
  std::shared_ptr<ClientEventOut> get_next_event(std::chrono::milliseconds timeout) override {
    auto event = ClientLayer::get_next_event(timeout);
    if (dynamic_cast<const ClientTrackingEvent*>(event.get())) {
      passages.addressed = Clock::now();
      ++frames;
    }
    return event;
  }
  Passages& passages;
  std::atomic<int> frames = 0;
};

// All layers of the server.
class Server {
 public:
  // Each layer runs before the one that takes events from it, and the io context before the TCP
  // server that is built on it. The destructor stops the layers from the network inwards.
  explicit Server(uint16_t port) {
    core_.start();
    clients_.start();
    io_->start();
    const asio::ip::tcp::endpoint endpoint(asio::ip::address_v4::loopback(), port);
    network_.start({std::make_shared<vek::net::TCPAsioServer>(io_, endpoint)});
  }
  ~Server() {
    network_.stop();
    clients_.stop();
    core_.stop();
    io_->stop();
  }
  const Passages& passages() const { return passages_; }
  int frames() const { return clients_.frames; }

 private:
  // The order of the members matters: later ones are built from earlier ones, and destruction goes
  // backwards. passages_ comes first because the camera and both measured layers write to it.
  Passages passages_;
  const TemporaryDirectory directory_;
  Config config_{""};
  StubRegistry registry_;
  OneCamera devices_{passages_};
  MeasuredCoreLayer core_{config_, devices_, registry_, passages_};
  MeasuredClientLayer clients_{core_, directory_.path() / "settings.json", passages_};
  NetworkLayer network_{clients_, [] {}};
  const std::shared_ptr<vek::net::AsioContext> io_ = std::make_shared<vek::net::AsioContext>();
};

class Application {
 public:
  explicit Application(uint16_t port) {
    const std::string settings = R"({"tracking_server_port": )" + std::to_string(port) + "}";
    const ZellConnectionConfig config{sizeof config, 0, settings.c_str(), eZellCoordinateOrigin_PrimaryCamera};
    ZellCreateConnection(&config, &connection_);
    ZellOpenConnection(connection_);
  }
  ~Application() { ZellDestroyConnection(connection_); }
  void wait_for_frame() {
    ZellConnectionMessage message{};
    // Goes round again on timeouts, while no server is reached yet, and on events of other types.
    // There is no limit: without tracking frames it doesn't return.
    while (ZellPollConnection(connection_, 100, &message) != eZellResult_Success ||
           message.type != eZellEventType_Tracking) {
    }
  }

 private:
  ZellConnectionHandle connection_ = nullptr;
};

double microseconds(Clock::duration duration) {
  return std::chrono::duration<double, std::micro>(duration).count();
}

class Durations {
 public:
  void add(Clock::duration duration) { values_.push_back(microseconds(duration)); }
  void report(benchmark::State& state, const std::string& name) {
    std::sort(values_.begin(), values_.end());
    // Of 1000 sorted values, the median is taken at index 500 and the 99th percentile at index
    // 990. There must be at least one value.
    state.counters[name + "_median_us"] = values_[values_.size() / 2];
    state.counters[name + "_p99_us"] = values_[values_.size() * 99 / 100];
  }

 private:
  std::vector<double> values_;
};

double processor_microseconds() {
  rusage usage{};
  // Covers the user and system time of all threads of this process, but not that of child
  // processes.
  getrusage(RUSAGE_SELF, &usage);
  const auto of = [](const timeval& time) {
    return 1e6 * static_cast<double>(time.tv_sec) + static_cast<double>(time.tv_usec);
  };
  return of(usage.ru_utime) + of(usage.ru_stime);
}

// ---- Processor time for each frame. First, since the application runs in a process that is forked off. ----

void Baseline_ProcessorTimeOfTheNetwork(benchmark::State& state) {
  const ModelManager manager(*GetResourceManager());
  const Model model = manager.getPlatformModels({"", TrackingMode::Desktop, "zell", 2, false}).at(0);
  TensorMap tensors;
  ModelInputEvaluator network(model.GetStages()[0], tensors, {}, std::nullopt);
  // One run ahead, so that work done just the first time is not counted.
  network.invoke();
  const double before = processor_microseconds();
  for (auto _ : state) {
    std::this_thread::sleep_for(kInterval);
    network.invoke();
  }
  state.counters["processor_us"] = (processor_microseconds() - before) / kFrames;
}
BENCHMARK(Baseline_ProcessorTimeOfTheNetwork)->Iterations(kFrames)->UseRealTime()->Unit(benchmark::kMicrosecond);

void ProcessorTimeOfTheServer(benchmark::State& state) {
  const uint16_t port = test_support::free_port();
  // Forked before the server's threads are started, since a child gets a copy of the calling
  // thread alone. In a process of its own the application does not add to the processor time
  // measured here.
  const pid_t application = fork();
  if (application == 0) {
    // The child stays in this loop until SIGKILL ends it, so it does not go on to run benchmarks
    // itself.
    for (Application polling(port);;) polling.wait_for_frame();
  }
  {
    const Server server(port);
    const auto wait_for_frames = [&](int count) {
      while (server.frames() < count) std::this_thread::sleep_for(kInterval * 10);
    };
    wait_for_frames(100);
    const int frames_before = server.frames();
    const double before = processor_microseconds();
    for (auto _ : state) wait_for_frames(frames_before + kFrames);
    // The wait looks every 111 ms, so more than 1000 frames may have passed when it ends. The
    // divisor is therefore the number counted and not kFrames.
    state.counters["processor_us"] = (processor_microseconds() - before) / (server.frames() - frames_before);
  }
  kill(application, SIGKILL);
  waitpid(application, nullptr, 0);
}
BENCHMARK(ProcessorTimeOfTheServer)->Iterations(1)->UseRealTime()->Unit(benchmark::kMillisecond);

// ---- Time from the frame's read to the poll's return ----

// A bare time stamp that goes through as many threads and one socket, and has nothing done to it.
void Baseline_HandOversWithoutWork(benchmark::State& state) {
  // The time is set as the stamp is made, right before frame_loop pushes it. It then goes through
  // `found`, client_layer, `addressed`, network_layer, the socket, client_io and `received` to the
  // benchmark's thread.
  struct Stamp : Event {
    Clock::time_point time = Clock::now();
  };
  using Queue = EventQueue<Stamp>;
  Queue found("found"), addressed("addressed"), received("received");
  asio::io_context io;
  asio::ip::tcp::acceptor acceptor(io, {asio::ip::address_v4::loopback(), 0});
  asio::ip::tcp::socket server(io), application(io);
  application.connect(acceptor.local_endpoint());
  acceptor.accept(server);

  // Takes no stop token: its blocked read ends when network_layer closes the server's socket.
  // Threads are joined in reverse order of declaration, so network_layer must be declared after
  // this one, or the join would wait for ever.
  const std::jthread client_io([&] {
    std::error_code error;
    for (auto stamp = std::make_shared<Stamp>();; stamp = std::make_shared<Stamp>()) {
      asio::read(application, asio::buffer(&stamp->time, sizeof stamp->time), error);
      if (error) return;
      received.push(std::move(stamp));
    }
  });
  const std::jthread client_layer([&](const std::stop_token& stop) {
    // The limit of 50 ms lets the loop notice a stop request even when nothing arrives.
    while (!stop.stop_requested())
      if (auto stamp = found.pop(50ms)) addressed.push(std::move(stamp));
  });
  const std::jthread network_layer([&](const std::stop_token& stop) {
    while (!stop.stop_requested())
      if (const auto stamp = addressed.pop(50ms)) asio::write(server, asio::buffer(&stamp->time, sizeof stamp->time));
    server.close();
  });
  const std::jthread frame_loop([&](const std::stop_token& stop) {
    for (; !stop.stop_requested(); std::this_thread::sleep_for(kInterval)) found.push(std::make_shared<Stamp>());
  });
  Durations all;
  for (auto _ : state) {
    const auto stamp = received.pop(10s);
    all.add(Clock::now() - stamp->time);
  }
  all.report(state, "all");
}
BENCHMARK(Baseline_HandOversWithoutWork)->Iterations(kFrames)->UseRealTime()->Unit(benchmark::kMicrosecond);

void FrameToPoll(benchmark::State& state) {
  const uint16_t port = test_support::free_port();
  const Server server(port);
  Application application(port);
  for (int i = 0; i < 100; ++i) application.wait_for_frame();
  const auto& network = StatsCounter::instance().counter("evaluator::duration::stages::0");
  Durations all, tracking, addressing, delivery, networks;
  for (auto _ : state) {
    application.wait_for_frame();
    const auto polled = Clock::now();
    // The counter holds nanoseconds. Like the stamps, it has to be read before the next frame
    // comes through.
    const std::chrono::nanoseconds own(network.load());
    const Clock::time_point read = server.passages().read, found = server.passages().found,
                            addressed = server.passages().addressed;
    // The three parts add up to `all`. With read at 0, found at 5000, addressed at 5100, polled at
    // 5400 and own as 4000 microseconds, they are 1000, 100 and 300, together 1400. Their medians
    // need not add up.
    all.add(polled - read - own);
    tracking.add(found - read - own);
    addressing.add(addressed - found);
    delivery.add(polled - addressed);
    networks.add(own);
  }
  all.report(state, "all");
  // Counters are printed sorted by name; the digits keep the stages in their order.
  tracking.report(state, "1_tracking");
  addressing.report(state, "2_addressing");
  delivery.report(state, "3_delivery");
  networks.report(state, "network");
}
BENCHMARK(FrameToPoll)->Iterations(kFrames)->UseRealTime()->Unit(benchmark::kMicrosecond);

}  // namespace
