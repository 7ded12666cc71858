// A network layer on a port of its own, with a client layer that notes what it is told, and raw peers.
#pragma once

#include <fmt/ranges.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <string>

#include "calibration/KbRad4.h"
#include "server/network_layer/NetworkLayer.h"
#include "tests/server/ClientLayerStub.h"
#include "tests/wire/net/Support.h"
#include "wire/protocol/FrameTypes.h"

namespace zell {

using vek::net::eventually;
using vek::net::Log;
using namespace std::chrono_literals;

// Added to the time of an event that has to outlive a busy machine.
constexpr int64_t kNeverStale = 600'000'000'000;

// Two cameras that differ in tx alone. Their 640 by 480 pixels match the default size of
// example_image() and the size that example_device() states.
inline std::shared_ptr<const Calibration> example_calibration() {
  kr::KbRad4::Camera left{.fx = 200, .fy = 200, .cx = 320, .cy = 240, .width = 640, .height = 480};
  kr::KbRad4::Camera right = left;
  right.tx = -0.064f;
  return std::make_shared<kr::KbRad4>(std::vector{left, right});
}

inline DeviceInfo example_device() {
  DeviceInfo device;
  device.serial_number = "LP42";
  device.device_id = 9;
  device.tracking = true;
  device.product_id = 5;
  device.baseline_um = 64'999;
  device.has_device_transform = true;
  device.camera_count = 2;
  device.calibration = example_calibration();
  device.image_width = 640;
  device.image_height = 480;
  // A quarter turn about z followed by a shift: the point (1, 0, 0) goes to (10, 21, 30).
  device.client_device_transform = Matrix4f{{0, -1, 0, 10}, {1, 0, 0, 20}, {0, 0, 1, 30}, {0, 0, 0, 1}};
  // One matrix for each of the two cameras: the identity for camera 0, the device transform for
  // camera 1.
  device.client_camera_extrinsics = {Matrix4f::Identity(), *device.client_device_transform};
  return device;
}

// Answers as the real one does, with one device, and tells in `log` what it was asked.
struct RecordingClientLayer : ClientLayerStub, IClientEventInHandler {
  // The flag is looked at before the wait, so setting it doesn't end a wait that has begun; the
  // exception comes with the next call.
  std::shared_ptr<ClientEventOut> get_next_event(std::chrono::milliseconds timeout) override {
    if (broken) throw std::runtime_error("broken");
    return out.pop(timeout);
  }
  void wake() override { out.wake(); }
  // The event picks the process() overload for its type, which runs on the caller's thread. What
  // an overload throws therefore reaches whoever pushed the event.
  void push_event(std::shared_ptr<ClientEventIn> event) override { event->accept(*this); }

  template <class... Arguments>
  void note(fmt::format_string<Arguments...> text, Arguments&&... arguments) {
    log.add(fmt::format(text, std::forward<Arguments>(arguments)...));
  }
  // A request without a serial number is noted as one for "all" devices.
  static std::string text(const std::optional<std::string>& serial) { return serial.value_or("all"); }

  void process(const ClientConnected& event) override {
    note("{} connected: multi {}, fiducials {}, device center {}", event.client_id, event.multi_device_aware,
         event.fiducial_tracking, event.device_center_origin);
  }
  void process(const ClientDisconnected& event) override { note("{} disconnected", event.client_id); }
  void process(const HeadsetNameUpdate& event) override { note("{} headset {}", event.client_id, event.headset_name); }
  // The line is noted before the answer is queued, so a peer that has received the list can rely
  // on the line being in the log.
  void process(const DeviceListQuery& event) override {
    note("{} devices?", event.client_id);
    const auto list = std::make_shared<ClientDeviceList>(event.client_id);
    list->devices = {example_device()};
    out.push(list);
  }
  // Keeps no flags between calls: the answer repeats the flags just set, and those to clear show
  // up in the log alone.
  void process(const PolicyFlagUpdate& event) override {
    note("{} policy of {}: +{} -{}", event.client_id, text(event.device_serial), event.set_flags, event.clear_flags);
    const auto flags = std::make_shared<ClientPolicyFlags>(event.client_id);
    flags->policy_flags = event.set_flags;
    flags->device_serial = event.device_serial;
    out.push(flags);
  }
  void process(const LegacyPolicyFlagUpdate& event) override {
    note("{} legacy policy {}", event.client_id, event.policy_flags);
    // Thrown after the line is noted, so a test can see both that the request arrived and that
    // later ones are still handled.
    if (event.policy_flags == 666) throw std::runtime_error("refused");
  }
  void process(const PauseUpdate& event) override { note("{} paused {}", event.client_id, event.paused); }
  void process(const DeviceSubscriptions& event) override {
    note("{} wants {}", event.client_id, fmt::join(event.serial_numbers, ","));
    // Runs inside the handling of the subscription, which lets a test queue frames at the moment a
    // client has asked for them.
    if (on_subscription) on_subscription(event.client_id);
  }
  void process(const DeviceHintsUpdate& event) override {
    note("{} hints of {}: {}", event.client_id, text(event.device_serial), fmt::join(event.hints, ","));
  }
  void process(const ClassifierThresholdsUpdate& event) override {
    note("{} thresholds of {}: {} {}", event.client_id, text(event.device_serial), event.thresholds.init,
         event.thresholds.kill);
  }

  EventQueue<ClientEventOut> out{"test_client_out"};
  Log log;
  std::function<void(uint32_t client_id)> on_subscription;
  // Atomic because a test sets it while another thread may be asking for events.
  std::atomic<bool> broken = false;
};

// Both hands share their numbers and differ in id and type: the first has id 1 and type 0, the
// second id 2 and type 1.
inline TrackingEvent example_frame() {
  TrackingEvent event;
  event.hands.frame_id = 1234;
  event.hands.timestamp = 5678;
  event.hands.tracking_frame_id = 9;
  event.hands.frame_rate = 90;
  event.device_fps = 115;
  event.hands.hand_count = 2;
  for (uint32_t i = 0; i < 2; ++i) {
    ZellHand& hand = event.hands.blocks[i];
    hand.id = i + 1;
    hand.type = i;
    hand.tracked_time = 1'500'000;
    hand.palm.position = {1, 2, 3};
    hand.digits[4].bones[3].end = {7, 8, 9};
  }
  return event;
}

// The image of camera 0 is filled with 10, that of camera 1 with 20.
inline ImageEvent example_image(int width = 640, int height = 480) {
  ImageEvent event;
  // 8'589'934'592, more than 32 bits can hold.
  event.frame_number = 1ll << 33;
  event.device_timestamp = 5678;
  // Both cameras share one matrix, one above the other: with a height of 480, rows 0 to 479 belong
  // to camera 0 and rows 480 to 959 to camera 1.
  event.image = cv::Mat(2 * height, width, CV_8U, cv::Scalar(10));
  event.image.rowRange(height, 2 * height) = 20;
  event.calibration = example_calibration();
  return event;
}

// An application that uses nothing but a socket and the protocol's messages.
class Peer {
 public:
  explicit Peer(const asio::ip::tcp::endpoint& endpoint) : socket(context) { socket.connect(endpoint); }

  // The header's length counts the payload alone. The write blocks until everything is handed over
  // and throws std::system_error once the connection is gone.
  void send_bytes(const std::string& bytes, uint16_t type = EnvelopeFrame) {
    const auto header = vek::net::FrameHeader{.type = type, .length = static_cast<uint32_t>(bytes.size())}.encode();
    asio::write(socket, std::array{asio::buffer(header), asio::buffer(bytes)});
  }
  void send(const Message::Request& request, const std::string& serial = {}) {
    Message::Message message;
    message.set_type(Message::MessageKindScope::Request);
    *message.mutable_request() = request;
    // An empty serial leaves the field out altogether, which a receiver can tell from a field that
    // is present but empty.
    if (!serial.empty()) message.set_device_serial(serial);
    // The partial form also serializes a message whose required fields are not all set.
    send_bytes(message.SerializePartialAsString());
  }
  struct Frame {
    uint16_t type;
    std::string bytes;
  };
  // Blocks until a whole frame has arrived. A length of 0 is fine: the second read then has
  // nothing to wait for and the bytes stay empty.
  Frame receive_frame() {
    std::array<uint8_t, vek::net::FrameHeader::kSize> bytes;
    asio::read(socket, asio::buffer(bytes));
    const auto header = vek::net::FrameHeader::decode(bytes.data());
    Frame frame{header.type, std::string(header.length, '\0')};
    asio::read(socket, asio::buffer(frame.bytes));
    return frame;
  }
  // A frame of another type is a failed expectation but doesn't end the test, and the caller still
  // gets a message.
  Message::Message receive() {
    const Frame frame = receive_frame();
    EXPECT_EQ(frame.type, EnvelopeFrame);
    Message::Message message;
    EXPECT_TRUE(message.ParseFromString(frame.bytes));
    return message;
  }

  // Returns the answer; the device list and the policy flags that follow it are taken, too.
  Message::Response authenticate(const std::string& version = "3.1.0") {
    Message::Request request;
    request.set_type(Message::RequestTypeScope::Authenticate);
    request.mutable_authenticate()->set_protocol_version(version);
    send(request);
    // The three messages are told apart by their position alone, so nothing else may be sent to
    // this client before they are read.
    const Message::Response answer = receive().response();
    EXPECT_EQ(receive().event().type(), Message::EventTypeScope::Device);
    EXPECT_EQ(receive().response().type(), Message::ResponseTypeScope::Policy);
    return answer;
  }
  // Doesn't wait for the answer, which the caller has to receive.
  void ping() {
    Message::Request request;
    request.set_type(Message::RequestTypeScope::Ping);
    request.mutable_ping()->set_client_time(4711);
    send(request);
  }

  // Has to be declared before the socket that is built on it: the socket is then constructed after
  // it and destroyed before it.
  asio::io_context context;
  asio::ip::tcp::socket socket;
};

class NetworkLayerTest : public testing::Test {
 protected:
  // Port 0 lets the system choose a free one, so tests don't compete for a fixed number.
  static std::shared_ptr<vek::net::TCPAsioServer> make_server(uint16_t port = 0) {
    return std::make_shared<vek::net::TCPAsioServer>(vek::net::startedContext(),
                                                     asio::ip::tcp::endpoint(asio::ip::address_v4::loopback(), port));
  }
  // A fatal failure here keeps the test's body from running without a network.
  void SetUp() override { ASSERT_TRUE(network.start({server})); }

  // Tells the port really in use, which is known only after the network has started the server.
  asio::ip::tcp::endpoint address() { return server->acceptor().local_endpoint(); }

  // The payload is left for the caller to fill in; the serial number is that of example_device().
  template <class Event>
  std::shared_ptr<Event> event_for(std::vector<uint32_t> clients) {
    auto event = std::make_shared<Event>();
    event->client_ids = std::move(clients);
    event->serial_number = "LP42";
    return event;
  }

  // The order of these members matters. The network refers to the layer, the flag and the server,
  // so it comes last: it is constructed after them and destroyed while they still exist.
  RecordingClientLayer layer;
  std::atomic<bool> failed = false;
  std::shared_ptr<vek::net::TCPAsioServer> server = make_server();
  NetworkLayer network{layer, [this] { failed = true; }};
};

}  // namespace zell
