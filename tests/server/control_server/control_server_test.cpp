// The server as a peer sees it, through a client that shares no code with it.
#include <gtest/gtest.h>
#include <sys/resource.h>

#include <filesystem>
#include <fstream>
#include <future>
#include <list>
#include <opencv2/core/mat.hpp>

#include "server/control_server/BroadcastServerHost.h"
#include "tests/FreePort.h"
#include "tests/Sanitized.h"
#include "tests/WebsocketPeer.h"

using namespace std::chrono_literals;
using test_support::OpenWebsocketPeer;
using test_support::WebsocketPeer;

namespace {

// Each type ends in a different way: a reply, a standard exception, some other thrown value, or no
// reply at all.
class Handler : public IMessageHandler {
 public:
  std::optional<DiagnosticMessage> HandleMessage(const DiagnosticMessage& request) override {
    if (request.GetType() == "Echo") return request;
    if (request.GetType() == "Throw") throw std::runtime_error("no luck");
    if (request.GetType() == "ThrowOther") throw 1;
    // Called for its exception, which it throws if the request has no payload.
    if (request.GetType() == "NeedsPayload") request.GetPayload();
    return std::nullopt;
  }
};

class RawHandler : public IRawMessageHandler {
 public:
  std::optional<std::string> HandleMessage(const std::string& text) override {
    if (text == "Empty") return "";
    if (text == "Throw") throw std::runtime_error("no luck");
    // The first byte is not valid UTF-8, so the server cannot send the reply as text unchanged.
    if (text == "Binary") return "\xFF!";
    return std::nullopt;
  }
};

class ControlServer : public testing::Test {
 protected:
  void SetUp() override {
    // The handlers are in place before the server starts, so the first request already meets them.
    host.RegisterMessageHandler(std::make_shared<Handler>());
    host.RegisterRawMessageHandler(std::make_shared<RawHandler>());
    host.Start("127.0.0.1", std::to_string(port));
  }

  OpenWebsocketPeer connect() { return OpenWebsocketPeer(port); }

  const uint16_t port = test_support::free_port();
  BroadcastServerHost host;
};

TEST_F(ControlServer, AnswersEveryTextOnce) {
  // All texts go through one connection in this order, so an extra or a lost reply would shift the
  // ones after it. Replies are compared character by character, with sorted keys and an escaped
  // slash. A text the raw handler declines is treated as JSON, which is why hello ends in a parse
  // error while Empty gets an empty reply.
  const struct {
    const char* text;
    const char* reply;
  } cases[] = {
      {R"({"type":"Echo","payload":"a/b"})", R"({"payload":"a\/b","status":0,"type":"Echo"})"},
      {R"( {"type":"Echo"})", R"({"status":0,"type":"Echo"})"},
      {R"({"type":"X","payload":1})", R"({"error":"Unexpected request","payload":1,"status":1,"type":"X"})"},
      {R"({"type":"X","status":1,"error":"mine"})", R"({"error":"mine","status":1,"type":"X"})"},
      {R"({"type":"Throw"})",
       R"({"error":"Exception occurred during message handling: no luck","status":1,"type":"Throw"})"},
      {R"({"type":"ThrowOther"})", R"({"error":"Unknown Error","status":1,"type":"ThrowOther"})"},
      {R"({"type":"NeedsPayload"})",
       R"({"error":"Exception occurred during message handling: Requested payload for 'NeedsPayload' but payload was )"
       R"(not set","status":1,"type":"NeedsPayload"})"},
      {R"({"type":"SubscribePatchData"})",
       R"({"error":"Cannot subscribe to patches because patch streaming is disabled","status":1,)"
       R"("type":"SubscribePatchData"})"},
      {"hello",
       R"({"error":"Failed to parse request: Malformed request, invalid JSON: 'hello'","status":1,"type":"missing"})"},
      {"", R"({"error":"Failed to parse request: Malformed request, invalid JSON: ''","status":1,"type":"missing"})"},
      {"Empty", ""},
      {"Throw", "Exception occurred during v2 message handling: no luck"},
      {"Binary", "\xEF\xBF\xBD!"},
      {R"({"type":"\udc00"})",
       "{\"error\":\"Unexpected request\",\"status\":1,\"type\":\"\xEF\xBF\xBD\xEF\xBF\xBD"
       "\xEF\xBF\xBD\"}"},
  };
  OpenWebsocketPeer peer = connect();
  for (const auto& [text, reply] : cases) EXPECT_EQ(peer.ask(text), reply) << text;

  peer.send(R"({"type":"Echo"})", WebsocketPeer::Binary);
  EXPECT_EQ(peer.receive().payload, R"({"status":0,"type":"Echo"})") << "binary frames are handled as text";
}

TEST_F(ControlServer, TelemetryReachesThoseWhoAskedForIt) {
  OpenWebsocketPeer subscriber = connect();
  OpenWebsocketPeer other = connect();
  ASSERT_EQ(subscriber.ask(R"({"type":"SubscribeImageStreaming"})"),
            R"({"status":0,"type":"SubscribeImageStreaming"})");
  ASSERT_TRUE(TelemetryHost::GetInstance()->GetImageStreaming()->HasImageSubscribers());
  ASSERT_EQ(other.ask("Empty"), "");  // both are open now

  const uint8_t pixels[] = {1, 2};
  host.GetImageStreaming()->SendTrackingImage(2, 1, pixels);
  host.GetNotificationSender()->SendNotification("a/b", true);
  const float pose = 1;
  host.GetHandPoseStreaming()->SendHandPoseData(&pose, 1);

  const auto image = subscriber.receive();
  EXPECT_EQ(image.opcode, WebsocketPeer::Binary);
  // The length is given because the bytes include zeros, which would otherwise end the string. The
  // last two bytes are the pixels.
  EXPECT_EQ(image.payload, std::string("\1\0\0\0\2\0\0\0\1\1\2", 11));
  for (OpenWebsocketPeer* peer : {&subscriber, &other}) {
    // The image has been read from the subscriber, and the other peer did not ask for images, so
    // for both the notification has to be next.
    EXPECT_EQ(peer->receive().payload, R"({"error":"a\/b","payload":"a\/b","status":1,"type":"Notification"})");
    EXPECT_EQ(peer->receive().payload.size(), 9u);
  }
}

TEST_F(ControlServer, StrangersAreRefused) {
  EXPECT_EQ(WebsocketPeer(port).handshake("Origin: http://example.com\r\n"), 403);
  EXPECT_EQ(WebsocketPeer(port).handshake("Origin: http://localhost:3000\r\n"), 101);
  WebsocketPeer browser(port);
  // A plain request that does not ask for a websocket.
  browser.write("GET / HTTP/1.1\r\nHost: 127.0.0.1\r\n\r\n");
  EXPECT_EQ(browser.read_status(), 403);
}

// Each peer below does its worst while another keeps getting its answers.
TEST_F(ControlServer, OnePeerCannotHurtAnother) {
  WebsocketPeer half_handshake(port);
  // The header is left unfinished and the connection stays open for the rest of the test.
  half_handshake.write("GET / HTTP/1.1\r\nHost:");

  OpenWebsocketPeer nested = connect();
  // Parsing by recursion, one call per bracket, could use up the stack at this depth.
  nested.send("{\"type\":" + std::string(200'000, '['));
  EXPECT_NE(nested.receive().payload.find("invalid JSON"), std::string::npos);

  OpenWebsocketPeer huge = connect();
  // The second byte announces a masked frame with a length of eight bytes. These hold 2 to the
  // power of 32, and four bytes of mask follow. No content is sent, so the server has to refuse on
  // the header alone.
  huge.write(std::string("\x82\xFF\0\0\0\1\0\0\0\0\0\0\0\0", 14));  // announces 4 GiB
  EXPECT_EQ(huge.receive().opcode, WebsocketPeer::Close);

  OpenWebsocketPeer too_long = connect();
  // 256 KiB is the longest message still accepted: it gets an ordinary parse error and the
  // connection stays open.
  EXPECT_EQ(too_long.ask(std::string(256 << 10, ' ')).find("{\"error\":\"Failed to parse request"), 0u);
  too_long.write(std::string("\x81\xFF\0\0\0\0\0\4\0\1\0\0\0\0", 14));  // announces one byte more
  EXPECT_EQ(too_long.receive().opcode, WebsocketPeer::Close);

  OpenWebsocketPeer bad_text = connect();
  // A text frame has to be valid UTF-8, and this byte is not.
  bad_text.send("\xFF");
  EXPECT_EQ(bad_text.receive().opcode, WebsocketPeer::Close);

  OpenWebsocketPeer never_reads = connect();
  never_reads.send(R"({"type":"SubscribeImageStreaming"})");
  OpenWebsocketPeer witness = connect();
  const cv::Mat image = cv::Mat::zeros(1000, 1000, CV_8U);
  // About 200 MB are offered to a peer that takes none of it, while the witness has to be answered
  // ten times in between.
  for (int frame = 0; frame < 200; ++frame) {
    host.GetImageStreaming()->SendTrackingImage(image);
    if (frame % 20 == 0) {
      EXPECT_EQ(witness.ask("Empty"), "");
    }
  }
}

TEST_F(ControlServer, SubscribersThatNeverReadShareTheirImages) {
  std::list<OpenWebsocketPeer> subscribers;
  for (int i = 0; i < 20; ++i) {
    // Waiting for the reply makes sure the subscription counts before the first image is sent.
    subscribers.emplace_back(port).ask(R"({"type":"SubscribeImageStreaming"})");
  }
  const auto resident_megabytes = [] {
    size_t total, resident;
    // The first two numbers are the total and the resident size in pages; the shift by 20 turns
    // bytes into megabytes.
    std::ifstream("/proc/self/statm") >> total >> resident;
    return resident * sysconf(_SC_PAGESIZE) >> 20;
  };
  const size_t before = resident_megabytes();
  const cv::Mat image = cv::Mat::zeros(1000, 1000, CV_8U);
  for (int frame = 0; frame < 30; ++frame) {
    host.GetImageStreaming()->SendTrackingImage(image);
    std::this_thread::sleep_for(5ms);
  }
  EXPECT_EQ(connect().ask("Empty"), "");
  // Thirty images of about 1 MB fit within the limit if the subscribers share them. A copy for
  // each of the twenty would take about 600 MB. Sanitizers need more room of their own.
  EXPECT_LT(resident_megabytes(), before + (kSanitized ? 150 : 60));
}

TEST_F(ControlServer, FramesAfterTheCloseLeaveNothingInTheLog) {
  OpenWebsocketPeer peer = connect();
  // An empty masked close frame, followed by ten thousand empty binary frames in the same write.
  std::string frames("\x88\x80\0\0\0\0", 6);
  for (int i = 0; i < 10'000; ++i) frames += std::string("\x82\x80\0\0\0\0", 6);
  testing::internal::CaptureStdout();
  testing::internal::CaptureStderr();
  peer.write(frames);
  EXPECT_EQ(connect().ask("Empty"), "");
  // Even one short line for each frame would go far beyond this.
  EXPECT_LT(testing::internal::GetCapturedStderr().size() + testing::internal::GetCapturedStdout().size(), 1000u);
}

TEST(ControlServerPort, AboveTheHighestIsAnError) {
  testing::internal::CaptureStdout();
  BroadcastServerHost host;
  // The highest port is 65535. Start has to report the failure instead of throwing, and Stop has
  // to cope with a server that did not start.
  host.Start("127.0.0.1", "70000");
  host.Stop();
  EXPECT_NE(testing::internal::GetCapturedStdout().find("failed to start and will be disabled port 70000"),
            std::string::npos);
}

TEST_F(ControlServer, APeerThatReadsNoRepliesIsNotReadFrom) {
  OpenWebsocketPeer greedy = connect();
  const std::string request = R"({"type":"Echo","payload":")" + std::string(100'000, 'x') + "\"}";
  constexpr int requests = 300;
  // Runs on its own thread because send is expected to block once the server stops reading.
  const auto sender = std::async(std::launch::async, [&] {
    for (int i = 0; i < requests; ++i) greedy.send(request);
  });
  EXPECT_EQ(sender.wait_for(300ms), std::future_status::timeout) << "30 MB went in without an answer read";
  EXPECT_EQ(connect().ask("Empty"), "");
  // Reading the replies lets the sender go on, and all 300 of them have to arrive despite the
  // pause.
  for (int i = 0; i < requests; ++i) ASSERT_GT(greedy.receive().payload.size(), 100'000u) << i;
}

TEST_F(ControlServer, APeerThatLeavesItsRepliesBehindIsForgotten) {
  // Reading the directory opens a descriptor too, but it is counted every time and so cancels out.
  const auto descriptors = [] {
    return std::distance(std::filesystem::directory_iterator("/proc/self/fd"), std::filesystem::directory_iterator());
  };
  EXPECT_EQ(connect().ask("Empty"), "");
  const auto before = descriptors();
  {
    OpenWebsocketPeer greedy = connect();
    // With the buffers full a send now throws instead of waiting, and that ends the endless loop
    // below.
    greedy.socket().non_blocking(true);
    const std::string request = R"({"type":"Echo","payload":")" + std::string(100'000, 'x') + "\"}";
    EXPECT_THROW(for (;;) greedy.send(request), std::system_error);
  }
  // The server notices the closed connection in its own time, so it gets up to five seconds.
  for (int attempt = 0; descriptors() > before && attempt < 500; ++attempt) std::this_thread::sleep_for(10ms);
  EXPECT_LE(descriptors(), before);
}

TEST_F(ControlServer, PingsThatComeTogetherGetOneAnswer) {
  OpenWebsocketPeer peer = connect();
  std::string pings;
  // A ping with one byte of content. The mask is zero, so the byte travels as it is, and the z
  // marks the last ping.
  for (int i = 0; i < 1000; ++i) pings += std::string("\x89\x81\0\0\0\0", 6) + (i == 999 ? 'z' : 'a');
  peer.write(pings);
  // Starts at 1 for the answer with the z, which ends the loop before it is counted.
  int answers = 1;
  for (; peer.receive().payload != "z"; ++answers) continue;
  // The websocket protocol lets an endpoint answer only the latest of several pings, but the last
  // one must get its answer.
  EXPECT_LT(answers, 1000);
}

TEST_F(ControlServer, WaitsQuietlyForFreeDescriptors) {
  EXPECT_EQ(connect().ask("Empty"), "");
  asio::io_context context;
  // Opened before the limit drops, because afterwards this process gets no new descriptor.
  asio::ip::tcp::socket late(context, asio::ip::tcp::v4());
  rlimit limit;
  getrlimit(RLIMIT_NOFILE, &limit);
  // Only the soft limit changes; with the hard one left alone it can be raised again.
  const rlimit none{1, limit.rlim_max};

  testing::internal::CaptureStdout();
  setrlimit(RLIMIT_NOFILE, &none);
  // The system completes the connection in the listening queue even though the server cannot
  // accept it yet.
  late.connect({asio::ip::address_v4::loopback(), port});
  std::this_thread::sleep_for(200ms);
  setrlimit(RLIMIT_NOFILE, &limit);
  // Retrying without a pause and logging each failure would write far more in 200 ms.
  EXPECT_LT(testing::internal::GetCapturedStdout().size(), 10'000u);
  EXPECT_EQ(connect().ask("Empty"), "");
}

TEST_F(ControlServer, StopsUnderAFloodAndStartsAgain) {
  OpenWebsocketPeer peer = connect();
  std::jthread flood([&] {
    try {
      for (;;) peer.send(R"({"type":"Echo"})");
    } catch (const std::system_error&) {
    }
  });
  std::this_thread::sleep_for(50ms);
  host.Stop();
  // Would hang if the connection had survived the stop.
  flood.join();
  EXPECT_FALSE(host.GetImageStreaming()->HasImageSubscribers());
  // Telemetry may still be sent after the stop; it just reaches nobody.
  host.GetNotificationSender()->SendNotification("nobody listens", false);
  // The same port has to be free again at once.
  host.Start("127.0.0.1", std::to_string(port));
  EXPECT_EQ(connect().ask("Empty"), "");
}

}  // namespace
