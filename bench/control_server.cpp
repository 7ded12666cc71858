// A control request's round trip beside a bare websocket echo, and what streaming an image costs the tracking loop.
#include <benchmark/benchmark.h>

#include <opencv2/core/mat.hpp>

#include "bench/WebsocketEcho.h"
#include "server/control_server/BroadcastServerHost.h"
#include "server/handlers/BroadcastServerSettingsMessageHandler.h"
#include "tests/WebsocketPeer.h"

using test_support::OpenWebsocketPeer;

namespace {

constexpr const char* request = R"({"type":"GetVersion"})";

void ask(benchmark::State& state, uint16_t port) {
  OpenWebsocketPeer peer(port);
  for (auto _ : state) benchmark::DoNotOptimize(peer.ask(request));
}

void BM_BareWebsocketEcho(benchmark::State& state) {
  const uint16_t port = test_support::free_port();
  WebsocketEcho echo(port);
  ask(state, port);
}
BENCHMARK(BM_BareWebsocketEcho)->UseRealTime();

struct Server {
  Server() {
    host.RegisterMessageHandler(std::make_shared<zell::BroadcastServerSettingsMessageHandler>(&host));
    host.Start("127.0.0.1", std::to_string(port));
  }
  const uint16_t port = test_support::free_port();
  BroadcastServerHost host;
};

void BM_ControlRequest(benchmark::State& state) {
  Server server;
  ask(state, server.port);
}
BENCHMARK(BM_ControlRequest)->UseRealTime();

void BM_UncontendedLock(benchmark::State& state) {
  std::mutex mutex;
  for (auto _ : state) {
    std::lock_guard lock(mutex);
    benchmark::ClobberMemory();
  }
}
BENCHMARK(BM_UncontendedLock);

// One 768 x 384 frame per turn, at most as fast as the subscribers read.
void BM_SendTrackingImage(benchmark::State& state) {
  Server server;
  const cv::Mat image = cv::Mat::zeros(768, 384, CV_8U);
  std::vector<std::unique_ptr<OpenWebsocketPeer>> subscribers(state.range(0));
  for (auto& subscriber : subscribers) {
    subscriber = std::make_unique<OpenWebsocketPeer>(server.port);
    subscriber->ask(R"({"type":"SubscribeImageStreaming"})");
  }
  const auto stream = server.host.GetImageStreaming();
  for (auto _ : state) {
    stream->SendTrackingImage(image);
    if (subscribers.empty()) continue;
    state.PauseTiming();
    for (auto& subscriber : subscribers) subscriber->receive();
    state.ResumeTiming();
  }
}
BENCHMARK(BM_SendTrackingImage)->Arg(0)->Arg(1)->Arg(5);

}  // namespace
