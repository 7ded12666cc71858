// What applications get from their connection, beginning with one that shares no code with the server.
#include <cstdlib>

#include "tests/server/network_layer/Support.h"
#include "wire/image_message/ImageMessage.h"

namespace zell {
namespace {

using Message::EventTypeScope;
using Message::RequestTypeScope;
using testing::ElementsAre;

// Lets the client layer act as a source of data: as soon as a client has subscribed, a tracking
// frame and then an image are queued for it.
struct ConversationTest : NetworkLayerTest {
  ConversationTest() {
    layer.on_subscription = [this](uint32_t client) {
      send<ClientTrackingEvent>({client}, example_frame());
      send<ClientImageEvent>({client}, example_image());
    };
  }
  template <class Event, class Payload>
  void send(std::vector<uint32_t> clients, Payload payload) {
    const auto event = event_for<Event>(std::move(clients));
    // Payloads without a timestamp compile as well, since the check is made for each type. The
    // others are moved 600 seconds ahead, so a slow run doesn't make them too old to send.
    if constexpr (requires { payload.timestamp; }) payload.timestamp += kNeverStale;
    event->event = std::move(payload);
    layer.out.push(event);
  }
};

TEST_F(ConversationTest, AnIndependentApplicationGetsAllItAsksFor) {
  // The variable keeps Python from writing bytecode files beside the test's sources.
  const std::string command = "PYTHONDONTWRITEBYTECODE=1 PYTHONPATH=" ZELL_TESTS " python3 " ZELL_TESTS
                              "/server/network_layer/independent_client.py " +
                              std::to_string(address().port());
  // Returns when the script has ended; 0 means that it was content with what it got.
  EXPECT_EQ(std::system(command.c_str()), 0);
  // The ninth line is the disconnection, which may be noted only after the script's process is
  // gone, hence the wait.
  EXPECT_THAT(layer.log.wait(9),
              ElementsAre("1 connected: multi true, fiducials false, device center true", "1 devices?",
                          "1 policy of all: +0 -0", "1 policy of LP42: +2 -4", "1 hints of LP42: low_resource,outdoor",
                          "1 thresholds of all: 0.5 0.25", "1 paused false", "1 wants LP42", "1 disconnected"));
}

// This peer never authenticates, so there is no line for a connection. Six requests give five
// lines, since the configuration change leaves none.
TEST_F(ConversationTest, RequestsBecomeEvents) {
  Peer peer(address());
  const auto request = [](Message::RequestType type) {
    Message::Request request;
    request.set_type(type);
    return request;
  };
  peer.send(request(RequestTypeScope::Pipeline));  // without an action it pauses
  auto policy = request(RequestTypeScope::Policy);
  // This value has no effect in the next two requests: the older form passes on policy_flags
  // alone, which is still unset and gives "legacy policy 0".
  policy.set_policy_set(3);
  peer.send(policy);  // without flags to clear it is one of the older form
  policy.set_policy_flags(666);
  peer.send(policy);  // the client layer throws: no matter of the next request
  // A field set to 0 is still present, and that makes the request one of the newer form. The 666
  // left in the message is then ignored, and the layer is told +3 -0.
  policy.set_policy_clear(0);
  peer.send(policy);
  peer.send(request(RequestTypeScope::ConfigChange));
  peer.send(request(RequestTypeScope::DeviceHints));
  peer.socket.close();  // what was asked for before still counts
  EXPECT_THAT(layer.log.wait(5), ElementsAre("1 paused true", "1 legacy policy 0", "1 legacy policy 666",
                                             "1 policy of all: +3 -0", "1 hints of all: "));
}

// Old applications know calibrations only as a part of an image.
TEST_F(ConversationTest, CalibrationsTravelAsTheApplicationKnowsThem) {
  // The ids follow the order of connecting: the current application is client 1, the old one
  // client 2.
  Peer current(address());
  current.authenticate("3.1.0");
  Peer old(address());
  old.authenticate("3.0.9");
  CalibEvent calibration;
  calibration.calibration = example_calibration();
  // Addressed to both, but the old application must not get it: the first frame read from it below
  // has to be a part of the image already.
  send<ClientCalibEvent>({1, 2}, calibration);
  send<ClientImageEvent>({1, 2}, example_image());
  EXPECT_EQ(current.receive().event().type(), EventTypeScope::Calibration);
  for (Peer* peer : {&current, &old}) {
    Peer::Frame frame = peer->receive_frame();
    // The loop reads one frame ahead. It checks five parts and leaves with the sixth frame, the
    // last part, whose bytes hold the message. A seventh frame without bytes follows.
    for (int part = 0; part < 5; ++part) {
      EXPECT_EQ(frame.type, ImagePartFrame);
      frame = peer->receive_frame();
    }
    EXPECT_EQ(frame.type, LastImagePartFrame);
    const auto* message = VerifyImageMessage({frame.bytes.data(), frame.bytes.size()});
    ASSERT_TRUE(message);
    // Camera 1 stands for both here: its calibration is in the image for the old application and
    // left out for the current one, which got it as an event.
    EXPECT_EQ(message->event()->image_frame()->images()->Get(1)->calibration() != nullptr, peer == &old);
    EXPECT_EQ(peer->receive_frame().bytes, "");
  }

  // The list that followed authentication was taken unseen, so it is asked for again.
  // example_device() sets all three of the fields that must be missing here.
  Message::Request request;
  request.set_type(RequestTypeScope::Device);
  old.send(request);
  const Message::Device device = old.receive().event().devices().devices(0);
  EXPECT_EQ(device.serial_number(), "LP42");
  EXPECT_FALSE(device.has_calibration() || device.has_image_width() || device.has_extrinsics());
}

TEST_F(ConversationTest, SensorEventsReachTheirClientsAndNoOther) {
  Peer first(address()), second(address());
  first.authenticate();
  second.authenticate();
  IMUEvent imu;
  imu.sample = {1, 2, 7, {3, 4, 5}, {6, 7, 8}, 9};
  send<ClientIMUEvent>({1}, imu);
  HeadPoseEvent pose;
  pose.head_pose = {0, {1, 2, 3}, {0, 0, 0, 1}, {4, 5, 6}, {7, 8, 9}};
  // There is no client 77; its id must not keep the event from client 1.
  send<ClientHeadPoseEvent>({1, 77}, pose);
  FiducialEvent fiducials;
  // One event with two detections arrives as two messages, tag 5 and then tag 6.
  fiducials.detections = {{.id = 5, .timestamp = 6, .error = 0.5, .position = {1, 2, 3}}, {.id = 6}};
  send<ClientFiducialEvent>({1, 2}, fiducials);
  const auto temperature = std::make_shared<ClientDeviceTemperature>();
  temperature->client_ids = {2, 77};
  temperature->device_id = 9;
  temperature->serial_number = "LP42";
  temperature->temperatures = {30, 40};
  layer.out.push(temperature);

  const Message::Message reading = first.receive();
  EXPECT_EQ(reading.device_serial(), "LP42");
  EXPECT_EQ(reading.event().imu_reading().device_timestamp(), 2);
  EXPECT_EQ(reading.event().imu_reading().gyroscope().z(), 8);
  EXPECT_FALSE(reading.event().imu_reading().has_flags());
  EXPECT_EQ(first.receive().event().head_pose().extra_vector_2().x(), 7);
  // The marker is the first thing the second client receives, which shows that the reading and the
  // pose before it went to the first client alone.
  for (Peer* peer : {&first, &second}) {
    const Message::Message marker = peer->receive();
    // The event carries "LP42" like the others, but the message for a marker leaves it out.
    EXPECT_FALSE(marker.has_device_serial());
    EXPECT_EQ(marker.event().fiducial_update().tag_id(), 5);
    EXPECT_EQ(marker.event().fiducial_update().position().z(), 3);
    EXPECT_EQ(peer->receive().event().fiducial_update().tag_id(), 6);
  }
  const Message::Message temperatures = second.receive();
  EXPECT_EQ(temperatures.device_serial(), "LP42");
  EXPECT_EQ(temperatures.response().device_temperature().temperatures(1), 40);
}

}  // namespace
}  // namespace zell
