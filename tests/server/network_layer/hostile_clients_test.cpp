// Whatever one client does, the others are answered at once and the server keeps its size.
#include <fstream>
#include <thread>

#include "tests/server/network_layer/Support.h"

namespace zell {
namespace {

using Clock = std::chrono::steady_clock;

size_t resident_megabytes() {
  size_t total, resident;
  std::ifstream("/proc/self/statm") >> total >> resident;
  return resident * static_cast<size_t>(sysconf(_SC_PAGESIZE)) >> 20;
}

struct HostileClientsTest : NetworkLayerTest {
  // The longest time that an honest client waits for an answer while others do what they do.
  static std::chrono::milliseconds slowest_answer(Peer& honest, int questions = 50) {
    Clock::duration slowest{};
    for (int i = 0; i < questions; ++i) {
      const auto begin = Clock::now();
      honest.ping();
      while (honest.receive().response().type() != Message::ResponseTypeScope::Heartbeat) {
      }
      slowest = std::max(slowest, Clock::now() - begin);
    }
    return std::chrono::duration_cast<std::chrono::milliseconds>(slowest);
  }
  // Far less than any of the server's time limits, far more than it takes: the machine may be busy with other things.
  static constexpr auto kAtOnce = 1000ms;
};

std::string request_bytes(Message::RequestType type) {
  Message::Message message;
  message.set_type(Message::MessageKindScope::Request);
  message.mutable_request()->set_type(type);
  return message.SerializeAsString();
}

TEST_F(HostileClientsTest, NonsenseIsIgnored) {
  Peer peer(address());
  const std::string ping = request_bytes(Message::RequestTypeScope::Ping);
  peer.send_bytes("");
  for (size_t size = 3; size < ping.size(); ++size) peer.send_bytes(ping.substr(0, size));
  peer.send_bytes(std::string("\x08\x64\x12\x03\x08\xFF\x7F", 7));  // a request of a type that doesn't exist
  peer.send_bytes(std::string("\x08\x66\x22\x03\x08\x90\x03", 7));  // an event, which only the server sends
  peer.send_bytes("no frame type of this protocol", 77);
  peer.send_bytes(std::string(40'000'000, 'x'));
  for (const auto type : {Message::RequestTypeScope::Device, Message::RequestTypeScope::Policy})
    peer.send_bytes(request_bytes(type));  // before the client has said who it is
  EXPECT_EQ(peer.receive().event().type(), Message::EventTypeScope::Device);

  // Metadata nested deeper than any stack.
  Message::Request request;
  request.set_type(Message::RequestTypeScope::Authenticate);
  request.mutable_authenticate()->set_protocol_version("3.1.0");
  request.mutable_authenticate()->set_metadata(std::string(30'000, '['));
  peer.send(request);
  EXPECT_EQ(peer.receive().response().status(), 0);
}

TEST_F(HostileClientsTest, OneThatNeverReadsCostsTheOthersNothing) {
  Peer honest(address()), deaf(address());
  honest.authenticate();
  deaf.authenticate();
  const size_t before = resident_megabytes();
  std::atomic<int> sent = 0;
  std::jthread camera([&](const std::stop_token& stop) {
    while (!stop.stop_requested()) {
      const auto image = event_for<ClientImageEvent>({1, 2});
      image->event = example_image();
      layer.out.push(image);
      const auto frame = event_for<ClientTrackingEvent>({1, 2});
      frame->event = example_frame();
      frame->event.timestamp += kNeverStale;
      layer.out.push(frame);
      ++sent;
      std::this_thread::sleep_for(5ms);
    }
  });
  // Of up to 200 frames a second the honest client misses next to none, and never waits for one.
  Clock::duration longest{};
  int frames = 0;
  const auto end = Clock::now() + 4s;
  for (auto last = Clock::now(); Clock::now() < end;) {
    if (honest.receive_frame().type != EnvelopeFrame) continue;
    longest = std::max(longest, Clock::now() - last);
    last = Clock::now();
    ++frames;
  }
  EXPECT_LT(longest, kAtOnce);
  EXPECT_GT(frames, kSanitized ? sent / 10 : sent * 3 / 4);
  EXPECT_LT(resident_megabytes(), before + (kSanitized ? 1000 : 50));
  EXPECT_TRUE(eventually([this] {
    const auto lines = layer.log.lines();
    return std::find(lines.begin(), lines.end(), "2 disconnected") != lines.end();
  }));
}

TEST_F(HostileClientsTest, FloodsOfRequestsDelayNobody) {
  Peer honest(address());
  honest.authenticate();
  const size_t before = resident_megabytes();
  // The dearest message there is to parse, and the cheapest one to answer.
  std::string values;
  while (values.size() < 32'000) values += std::string("\x4A\x00", 2);
  Message::Request dear;
  dear.set_type(Message::RequestTypeScope::Config);
  auto& value = *dear.mutable_config_change()->add_settings();
  value.set_key("");
  value.mutable_value()->ParsePartialFromString(values);
  Message::Message envelope;
  envelope.set_type(Message::MessageKindScope::Request);
  *envelope.mutable_request() = dear;

  std::vector<std::jthread> hostile;
  for (const std::string& bytes : {envelope.SerializePartialAsString(), request_bytes(Message::RequestTypeScope::Ping),
                                   request_bytes(Message::RequestTypeScope::Policy)}) {
    hostile.emplace_back([this, bytes](const std::stop_token& stop) {
      while (!stop.stop_requested()) {
        try {
          Peer peer(address());
          while (!stop.stop_requested()) peer.send_bytes(bytes);
        } catch (const std::system_error&) {
          // The server has had enough of this one.
        }
      }
    });
  }
  EXPECT_LT(slowest_answer(honest), kAtOnce);
  for (auto& thread : hostile) thread.request_stop();
  hostile.clear();
  EXPECT_LT(resident_megabytes(), before + (kSanitized ? 1000 : 100));
}

TEST_F(HostileClientsTest, FloodsOfConnectionsDelayNobody) {
  Peer honest(address());
  honest.authenticate();
  // Bare sockets, since as many peers would need more descriptors than a process usually may open.
  asio::io_context context;
  std::vector<asio::ip::tcp::socket> crowd;
  for (int i = 0; i < 300; ++i) {
    crowd.emplace_back(context).connect(address());
    if (i % 20 == 0) {
      EXPECT_LT(slowest_answer(honest, 1), kAtOnce);
    }
  }
  crowd.clear();
  EXPECT_LT(slowest_answer(honest), kAtOnce);
  Peer(address()).authenticate();
}

}  // namespace
}  // namespace zell
