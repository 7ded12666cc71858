// A control request's round trip beside a bare websocket echo, and what streaming an image costs the tracking loop.
#include <benchmark/benchmark.h>

#include <list>
#include <opencv2/core/mat.hpp>

#include "bench/WebsocketEcho.h"
#include "server/control_server/BroadcastServerHost.h"
#include "server/handlers/RequestHandlers.h"
#include "tests/FreePort.h"
#include "tests/WebsocketPeer.h"
#include "tests/server/handlers/Layers.h"

using test_support::OpenWebsocketPeer;

namespace {

// Times request round trips and image streaming over local websockets, with a plain echo server as
// the yardstick. The request cases start a server on a free port and pass the port to ask, which
// constructs its client before the timed loop, so that connecting isn't measured. The image cases
// pass a send function to stream_images, which subscribes its clients first and then alternates
// one send with one receive per client.
void ask(benchmark::State& state, uint16_t port, const char* request = R"({"type":"GetVersion"})") {
  OpenWebsocketPeer peer(port);
  for (auto _ : state) benchmark::DoNotOptimize(peer.ask(request));
}

void BM_BareWebsocketEcho(benchmark::State& state) {
  const uint16_t port = test_support::free_port();
  WebsocketEcho echo(port);
  ask(state, port);
}
// The benchmark's thread mostly waits for the answer, so its own CPU time would leave out the
// server's work. Wall time covers the whole round trip.
BENCHMARK(BM_BareWebsocketEcho)->UseRealTime();

struct Server {
  // Declared before clients and core because both are constructed from it.
  zell::Calls calls;
  zell::ClientsWithADevice clients{calls};
  zell::CoreWithADevice core{calls};
  zell::DevicesWithOne devices;
  zell::Config settings{""};
  // Members are initialised in declaration order before this body runs, so port and host exist
  // here although they are declared further down. The handlers are registered before Start, so the
  // first client already finds them.
  Server() {
    zell::RegisterRequestHandlers(host, {clients, core, devices, nullptr, settings});
    host.Start("127.0.0.1", std::to_string(port));
  }
  const uint16_t port = test_support::free_port();
  // Declared last and so destroyed first, while the layers given to its handlers still exist.
  BroadcastServerHost host;
};

void BM_ControlRequest(benchmark::State& state) {
  Server server;
  ask(state, server.port);
}
BENCHMARK(BM_ControlRequest)->UseRealTime();

// One that passes all handlers.
void BM_UnknownRequest(benchmark::State& state) {
  Server server;
  ask(state, server.port, R"({"type":"Unknown"})");
}
BENCHMARK(BM_UnknownRequest)->UseRealTime();

void BM_UncontendedLock(benchmark::State& state) {
  std::mutex mutex;
  for (auto _ : state) {
    std::lock_guard lock(mutex);
    benchmark::ClobberMemory();
  }
}
BENCHMARK(BM_UncontendedLock);

// What a tracking loop pays when nobody watches.
void BM_SendTrackingImageToNobody(benchmark::State& state) {
  Server server;
  const cv::Mat image = cv::Mat::zeros(768, 384, CV_8U);
  const auto stream = server.host.GetImageStreaming();
  for (auto _ : state) stream->SendTrackingImage(image);
}
BENCHMARK(BM_SendTrackingImageToNobody);

// One 768 x 384 frame per turn, until every subscriber has it: the sender's work and that of the server's own thread.
template <typename Send>
void stream_images(benchmark::State& state, uint16_t port, Send send) {
  // A list builds each peer in place and never moves it, as a growing vector would.
  std::list<OpenWebsocketPeer> subscribers;
  for (int64_t i = 0; i < state.range(0); ++i) {
    subscribers.emplace_back(port).ask(R"({"type":"SubscribeImageStreaming"})");
  }
  for (auto _ : state) {
    send();
    for (auto& subscriber : subscribers) subscriber.receive();
  }
}

void BM_BareWebsocketImage(benchmark::State& state) {
  const uint16_t port = test_support::free_port();
  WebsocketEcho server(port);
  // 768 * 384 = 294,912 pixels and 9 more bytes make 294,921 bytes per message.
  const std::string frame(9 + 768 * 384, '\0');
  stream_images(state, port, [&] { server.send_to_all(frame); });
}
// The process CPU time adds up all threads, so the work of the server and of the subscribers
// counts too, not just that of the calling thread.
BENCHMARK(BM_BareWebsocketImage)->Arg(1)->Arg(5)->Arg(20)->UseRealTime()->MeasureProcessCPUTime();

void BM_SendTrackingImage(benchmark::State& state) {
  Server server;
  const cv::Mat image = cv::Mat::zeros(768, 384, CV_8U);
  const auto stream = server.host.GetImageStreaming();
  stream_images(state, server.port, [&] { stream->SendTrackingImage(image); });
}
BENCHMARK(BM_SendTrackingImage)->Arg(1)->Arg(5)->Arg(20)->UseRealTime()->MeasureProcessCPUTime();

}  // namespace
