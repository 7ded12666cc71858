/*
 * Feeds core events to a ClientBroadcaster and checks which clients the outgoing events name and
 * what form the data has. The registry decides who receives what, and it writes to the same output
 * queue as the broadcaster, so its own events must be taken out before a test reads the
 * broadcaster's. Calls and reads happen on one thread, and reading never waits: an event has to be
 * in the queue when process returns.
 */
#include "server/client_layer/ClientBroadcaster.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "tests/TemporaryDirectory.h"
#include "tests/server/client_layer/ScriptedCore.h"

using namespace zell;
using testing::ElementsAre;
using testing::IsEmpty;

namespace {

// One device, 3 with serial number "A", and four clients: 1 and 4 share the device's center as
// origin, 2 has the other origin, and 5 is aware of several devices.
class ClientBroadcasterTest : public testing::Test {
 protected:
  void SetUp() override {
    registry_.update_devices({TestDevice(3, "A")});
    registry_.process(TestClient(1));
    registry_.process(TestClient(2, false, false));
    registry_.process(TestClient(4));
    registry_.process(TestClient(5, true));  // subscribed to nothing
    // Registering clients leaves events in the shared queue; they would otherwise be taken for the
    // broadcaster's.
    while (out_.pop({})) {
    }
  }

  // The next event, which must be of this class; null when there is none.
  template <typename Event>
  std::shared_ptr<const Event> next() {
    // An event of another class fails the test and also comes back as null, which ends the loop in
    // recipients.
    const auto event = out_.pop({});
    EXPECT_TRUE(!event || std::dynamic_pointer_cast<const Event>(event));
    return std::dynamic_pointer_cast<const Event>(event);
  }
  template <typename Event>
  std::vector<std::vector<uint32_t>> recipients() {
    std::vector<std::vector<uint32_t>> lists;
    while (const auto event = next<Event>()) {
      EXPECT_EQ(event->serial_number, "A");
      lists.push_back(event->client_ids);
    }
    return lists;
  }

  // Members are built from the top and destroyed from the bottom, so the directory outlasts the
  // config that saves into it, and the queue outlasts both its writers.
  TemporaryDirectory directory_;
  ScriptedCore core_;
  EventQueue<ClientEventOut> out_{"client_out"};
  ClientConfig config_{directory_.path() / "settings.json"};
  ClientRegistry registry_{config_, core_, out_};
  ClientBroadcaster broadcaster_{config_, registry_, out_};
};

using Ids = std::vector<uint32_t>;

// Clients of one origin share an event, so four clients make two lists, and 5 is in neither.
// ElementsAre also fixes the order, which for calibration is the reverse of the others.
TEST_F(ClientBroadcasterTest, EachOriginGetsOneEventForAllItsClients) {
  broadcaster_.process(EventOfDevice<CoreTrackingEvent>(3));
  EXPECT_THAT(recipients<ClientTrackingEvent>(), ElementsAre(Ids{1, 4}, Ids{2}));
  broadcaster_.process(EventOfDevice<CoreFiducialEvent>(3));
  EXPECT_THAT(recipients<ClientFiducialEvent>(), ElementsAre(Ids{1, 4}, Ids{2}));
  broadcaster_.process(EventOfDevice<CoreHeadPoseEvent>(3));
  EXPECT_THAT(recipients<ClientHeadPoseEvent>(), ElementsAre(Ids{1, 4}, Ids{2}));
  broadcaster_.process(EventOfDevice<CoreCalibEvent>(3));
  EXPECT_THAT(recipients<ClientCalibEvent>(), ElementsAre(Ids{2}, Ids{1, 4}));
}

// The first event, for 1 and 4, keeps the palm at 0. The second, for 2, is moved by 10 and then
// scaled by 2, which gives 20; scaling before moving would give 10.
TEST_F(ClientBroadcasterTest, HandsComeInTheOriginAndSizeOfTheClient) {
  config_.set_hand_scale_factor(2);
  auto event = EventOfDevice<CoreTrackingEvent>(3);
  event.event.hands.hand_count = 1;
  event.event.transforms.to_origin[OriginCamZero](0, 3) = 10;
  broadcaster_.process(event);
  EXPECT_EQ(next<ClientTrackingEvent>()->event.hands.blocks[0].palm.position.x, 0);
  EXPECT_EQ(next<ClientTrackingEvent>()->event.hands.blocks[0].palm.position.x, 20);
}

TEST_F(ClientBroadcasterTest, ImagesGoToThoseWhoWantThemAndSamplesToAllSubscribers) {
  PolicyFlagUpdate images(4);
  images.set_flags = 2;
  registry_.process(images);
  // Takes the registry's answer to the flag change out of the queue, so that the image is next.
  next<ClientPolicyFlags>();
  auto image = EventOfDevice<CoreImageEvent>(3);
  image.event.image = cv::Mat(2, 2, CV_8UC1);
  broadcaster_.process(image);
  const auto sent = next<ClientImageEvent>();
  EXPECT_EQ(sent->client_ids, Ids{4});
  // The same pointer shows that the pixels are shared, not copied.
  EXPECT_EQ(sent->event.image.data, image.event.image.data);
  broadcaster_.process(EventOfDevice<CoreIMUEvent>(3));
  // The samples go out as one event for both origins, and only 5 is left out.
  EXPECT_THAT(recipients<ClientIMUEvent>(), ElementsAre(Ids{1, 2, 4}));
}

TEST_F(ClientBroadcasterTest, TemperaturesGoToEverybody) {
  broadcaster_.process(DeviceTemperatureEvent(3, {40.5f}));
  // Device 9 is not registered. Its temperature still goes to all four clients, but without a
  // serial number.
  broadcaster_.process(DeviceTemperatureEvent(9, {}));
  const auto known = next<ClientDeviceTemperature>(), unknown = next<ClientDeviceTemperature>();
  EXPECT_EQ(known->client_ids, (Ids{1, 2, 4, 5}));
  EXPECT_EQ(known->serial_number, "A");
  EXPECT_THAT(known->temperatures, ElementsAre(40.5f));
  EXPECT_EQ(unknown->client_ids, (Ids{1, 2, 4, 5}));
  EXPECT_EQ(unknown->serial_number, std::nullopt);
}

TEST_F(ClientBroadcasterTest, NothingComesFromUnknownDevices) {
  broadcaster_.process(EventOfDevice<CoreTrackingEvent>(9));
  broadcaster_.process(EventOfDevice<CoreImageEvent>(9));
  broadcaster_.process(EventOfDevice<CoreCalibEvent>(9));
  broadcaster_.process(FramerateUpdate(9, 60));
  // The queue is checked once after all four events, so an event from any of them fails the test.
  EXPECT_FALSE(out_.pop({}));
}

TEST_F(ClientBroadcasterTest, AnAcceptedFrameRateBelongsToTheCamera) {
  broadcaster_.process(FramerateUpdate(3, 60));
  // The rate is stored under the serial number, not under the id 3 that the event carries.
  EXPECT_EQ(config_.fps("A"), 60.0);
}

}  // namespace
