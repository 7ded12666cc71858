// From an event of the client layer to the sockets of applications that read it, beside the same bytes written to bare
// sockets. Items are clients: their time is that of the writing thread for one of them.
#include <benchmark/benchmark.h>

#include <asio/read.hpp>
#include <asio/write.hpp>
#include <atomic>
#include <thread>

#include "server/network_layer/EventMessages.h"
#include "server/network_layer/NetworkLayer.h"
#include "tests/server/ClientLayerStub.h"
#include "wire/net/TCPAsioServer.h"

namespace {

using namespace zell;
using asio::ip::tcp;

// Applications that do nothing but read.
class Readers {
 public:
  Readers(const tcp::endpoint& server, int64_t count) {
    for (int64_t i = 0; i < count; ++i) {
      sockets_.emplace_back(io_);
      sockets_.back().connect(server);
    }
  }
  // Shutting a socket down ends the blocked read of its thread with a count of 0, and the loop in
  // read() ends. Then threads_, the last member, is destroyed first and joins before the sockets
  // go.
  ~Readers() {
    for (auto& socket : sockets_) socket.shutdown(tcp::socket::shutdown_both);
  }
  std::vector<tcp::socket>& sockets() { return sockets_; }

  // The threads hold references into sockets_, so it must not grow after this call. Whatever the
  // caller wants to read itself, it must read before.
  void read() {
    for (auto& socket : sockets_) {
      threads_.emplace_back([this, &socket] {
        std::vector<char> bytes(1 << 20);
        std::error_code error;
        while (const size_t count = socket.read_some(asio::buffer(bytes), error)) received_ += count;
      });
    }
  }
  // Returns when every application has read this much more.
  void wait_for(size_t bytes_each) {
    // A running total over all rounds: 20 applications at 100 bytes make 2,000 after the first
    // round and 4,000 after the second. The test is for equality, so bytes_each must be exact, or
    // the loop doesn't end.
    expected_ += bytes_each * sockets_.size();
    while (received_ != expected_) std::this_thread::yield();
  }

 private:
  asio::io_context io_;
  std::vector<tcp::socket> sockets_;
  std::atomic<size_t> received_ = 0;
  size_t expected_ = 0;
  std::vector<std::jthread> threads_;
};

// What the thread that writes does with one event: from taking it to asking for the next one.
class Stopwatch {
 public:
  void taken() { begin_ = SteadyNanoseconds(); }
  void asks_again() {
    // Zero means that no event is being timed. The exchange resets the start, so a call after a
    // pop that timed out records nothing.
    if (begin_ != 0) nanoseconds_ = SteadyNanoseconds() - std::exchange(begin_, 0);
  }
  // Called by another thread than the writer: spins until a time is there and takes it out, so
  // each result is used once.
  double seconds() {
    int64_t measured;
    while ((measured = nanoseconds_.exchange(0)) == 0) std::this_thread::yield();
    return static_cast<double>(measured) / 1e9;
  }

 private:
  int64_t begin_ = 0;  // of the writing thread
  std::atomic<int64_t> nanoseconds_ = 0;
};

struct Layer : ClientLayerStub {
  std::shared_ptr<ClientEventOut> get_next_event(std::chrono::milliseconds timeout) override {
    // The time must be closed before the pop, or waiting for the next event would count as work on
    // the last one.
    stopwatch.asks_again();
    auto event = out.pop(timeout);
    if (event) stopwatch.taken();
    return event;
  }
  void wake() override { out.wake(); }
  EventQueue<ClientEventOut> out{"bench_client_out"};
  Stopwatch stopwatch;
};

std::shared_ptr<ClientTrackingEvent> two_hands() {
  const auto event = std::make_shared<ClientTrackingEvent>();
  event->serial_number = "LP42";
  kr::TrackingHands& hands = event->event.hands;
  hands.hand_count = 2;
  hands.frame_id = hands.tracking_frame_id = 123'456;
  hands.timestamp = 1'700'000'000'000'000;
  for (uint32_t i = 0; i < 2; ++i) hands.blocks[i].id = i + 1;
  return event;
}

std::shared_ptr<ClientImageEvent> image() {
  const auto event = std::make_shared<ClientImageEvent>();
  event->serial_number = "LP42";
  event->event.image = cv::Mat(480, 640, CV_8U, cv::Scalar(7));
  return event;
}

constexpr size_t kHeader = vek::net::FrameHeader::kSize;

// Readers::wait_for needs the exact count of bytes, so the message is built and measured, serial
// number included.
size_t size_of(const ClientTrackingEvent& event) {
  Message::Message message = BuildFrameEvent(event.event);
  message.set_device_serial(event.serial_number);
  return kHeader + message.ByteSizeLong();
}
size_t size_of(const ClientImageEvent& event) {
  size_t size = kHeader;  // of the closing frame
  for (const auto& part : BuildImageMessage(MakeCameraImages(event.event), event.serial_number, 0, std::nullopt))
    size += kHeader + part.size;
  return size;
}

template <auto make>
void served(benchmark::State& state) {
  setenv("LIBVESK_LOG_LEVEL", "off", 1);
  Layer layer;
  NetworkLayer network(layer, [] {});
  const auto context = std::make_shared<vek::net::AsioContext>();
  context->start();
  const auto server =
      std::make_shared<vek::net::TCPAsioServer>(context, tcp::endpoint(asio::ip::address_v4::loopback(), 0));
  network.start({server});
  Readers readers(server->acceptor().local_endpoint(), state.range(0));
  // The connections are known once the server has answered on the last of them.
  Message::Message ping;
  ping.set_type(Message::MessageKindScope::Request);
  ping.mutable_request()->set_type(Message::RequestTypeScope::Ping);
  const std::string request = ping.SerializeAsString();
  const auto header = vek::net::FrameHeader{.type = 1, .length = static_cast<uint32_t>(request.size())}.encode();
  for (auto& socket : readers.sockets()) {
    asio::write(socket, std::array{asio::buffer(header), asio::buffer(request)});
    std::array<uint8_t, kHeader> answer;
    asio::read(socket, asio::buffer(answer));
    // The header tells how much follows. The answer is read to its last byte here, since leftovers
    // would add to the readers' count and break their equality test.
    std::vector<uint8_t> rest(vek::net::FrameHeader::decode(answer.data()).length);
    asio::read(socket, asio::buffer(rest));
  }
  readers.read();

  const auto event = make();
  event->event.timestamp += 3'600'000'000'000;  // never stale
  for (uint32_t id = 1; id <= state.range(0); ++id) event->client_ids.push_back(id);
  // Taken after the timestamp was moved, because the length of a number in a protobuf message can
  // depend on its value.
  const size_t size = size_of(*event);
  for (auto _ : state) {
    layer.out.push(event);
    // Waits until the network layer asks for its next event. Then wait_for lets the sockets run
    // empty, so no iteration starts with bytes of the last one under way.
    state.SetIterationTime(layer.stopwatch.seconds());
    readers.wait_for(size);
  }
  state.SetItemsProcessed(state.iterations() * state.range(0));
}

template <auto make>
void bare_sockets(benchmark::State& state) {
  asio::io_context io;
  tcp::acceptor acceptor(io, tcp::endpoint(asio::ip::address_v4::loopback(), 0));
  Readers readers(acceptor.local_endpoint(), state.range(0));
  std::vector<tcp::socket> clients;
  for (int64_t i = 0; i < state.range(0); ++i) {
    clients.push_back(acceptor.accept());
    clients.back().set_option(tcp::no_delay(true));
  }
  readers.read();
  const std::vector<char> bytes(size_of(*make()));
  struct Wake : Event {};
  EventQueue<Event> queue("bench_bare");
  Stopwatch stopwatch;
  // The pop gives up after 5 ms, so the thread sees a stop request soon. As the last local it is
  // destroyed, and so joined, before the queue, stopwatch and sockets it uses.
  std::jthread writer([&](const std::stop_token& stop) {
    while (!stop.stop_requested()) {
      if (!queue.pop(std::chrono::milliseconds(5))) continue;
      stopwatch.taken();
      for (auto& client : clients) asio::write(client, asio::buffer(bytes));
      stopwatch.asks_again();
    }
  });
  for (auto _ : state) {
    queue.push(std::make_shared<Wake>());
    state.SetIterationTime(stopwatch.seconds());
    readers.wait_for(bytes.size());
  }
  state.SetItemsProcessed(state.iterations() * state.range(0));
}

// Manual time: the result is what the stopwatch measured on the writing thread, not the whole
// iteration with its waiting. The argument is the number of clients.
BENCHMARK(bare_sockets<two_hands>)->Arg(1)->Arg(20)->UseManualTime()->Unit(benchmark::kMicrosecond);
BENCHMARK(served<two_hands>)->Arg(1)->Arg(20)->UseManualTime()->Unit(benchmark::kMicrosecond);
BENCHMARK(bare_sockets<image>)->Arg(1)->Arg(4)->UseManualTime()->Unit(benchmark::kMicrosecond);
BENCHMARK(served<image>)->Arg(1)->Arg(4)->UseManualTime()->Unit(benchmark::kMicrosecond);

}  // namespace
