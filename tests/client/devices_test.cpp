// What an application learns about devices while they come, change and go.
#include <gtest/gtest.h>

#include <array>
#include <vector>

#include "tests/client/ScriptedServer.h"

namespace zell {
namespace {

using Request = ScriptedServer::Request;
using Response = ScriptedServer::Response;
using Event = ScriptedServer::Event;

// The tracking flag is what the client reports as the Streaming status.
Message::Device device(const std::string& serial, bool streaming = true) {
  Message::Device device;
  device.set_serial_number(serial);
  device.set_tracking_active(streaming);
  return device;
}

// Puts the device at x without turning it. The zeros have to be written before the ones of the
// diagonal, or they would wipe them out. Some z values stay unset and come out as 0.
void place(Message::Device& device, float x) {
  device.mutable_transform_translation()->set_x(x);
  device.mutable_transform_translation()->set_y(0);
  Message::MatrixD& rotation = *device.mutable_transform_rotation();
  for (Message::VectorD* column :
       {rotation.mutable_column_1(), rotation.mutable_column_2(), rotation.mutable_column_3()})
    column->set_x(0), column->set_y(0);
  rotation.mutable_column_1()->set_x(1);
  rotation.mutable_column_2()->set_y(1);
  rotation.mutable_column_3()->set_z(1);
}

class Devices : public testing::Test {
 protected:
  // Takes the first device request off the server, so that the lists of a test come after the
  // empty one.
  void connect(uint32_t flags = 0) {
    application = std::make_unique<Application>(server, flags);
    application->wait_for(eZellEventType_Connection);
    server.next(Request::Device);  // answered with an empty list
  }
  // Sends a complete list, not a change: a device that was known and is missing from it counts as
  // gone.
  void tell(const std::vector<Message::Device>& devices) {
    Message::Message message = ScriptedServer::event(Event::Device);
    for (const Message::Device& device : devices) *message.mutable_event()->mutable_devices()->add_devices() = device;
    server.send(message);
  }
  // Sends a log message: the next event unless the messages before it gave any.
  void expect_no_event() {
    server.send(ScriptedServer::event(Event::LogMessage));
    EXPECT_EQ(application->next_event(), uint32_t{eZellEventType_LogEvent});
  }
  // The very next event must have this type, where wait_for would pass over others. The id has to
  // be the same in the message and in its payload.
  uint32_t next_device(eZellEventType type) {
    EXPECT_EQ(application->next_event(), uint32_t{type});
    const uint32_t id = static_cast<const ZellDeviceEvent*>(application->message.payload)->device.id;
    EXPECT_EQ(application->message.device_id, id);
    return id;
  }
  ZellConnectionHandle handle() const { return application->connection; }
  // Without an array, and with a count of 0, the call only tells how many devices there are.
  uint32_t device_count() const {
    uint32_t count = 0;
    EXPECT_EQ(ZellGetDeviceList(handle(), nullptr, &count), eZellResult_Success);
    return count;
  }

  ScriptedServer server;
  std::unique_ptr<Application> application;
};

TEST_F(Devices, AreAnnouncedOnceAndKeepTheirIds) {
  connect();
  tell({device("A"), device("B")});
  EXPECT_EQ(next_device(eZellEventType_Device), 1u);
  EXPECT_EQ(next_device(eZellEventType_Device), 2u);
  tell({device("A"), device("B")});
  expect_no_event();

  // B is gone and its failure is told once: the same list again gives nothing. When B returns it
  // gets id 3, since an id isn't given out twice on a connection.
  tell({device("A")});
  EXPECT_EQ(next_device(eZellEventType_DeviceFailure), 2u);
  tell({device("A")});
  expect_no_event();
  EXPECT_EQ(device_count(), 1u);
  tell({device("A"), device("B")});
  EXPECT_EQ(next_device(eZellEventType_Device), 3u);
}

TEST_F(Devices, ThatComeBackAtOnceAreAnnouncedAgain) {
  connect();
  tell({device("A")});
  next_device(eZellEventType_Device);
  // Three lists follow each other before the application polls. The two empty ones give a single
  // failure, and the return of A isn't cancelled out against its loss.
  tell({});
  tell({});
  tell({device("A")});
  EXPECT_EQ(next_device(eZellEventType_DeviceFailure), 1u);
  next_device(eZellEventType_Device);
  expect_no_event();
  EXPECT_EQ(device_count(), 1u);
}

TEST_F(Devices, TellWhatChanges) {
  connect();
  Message::Device changed = device("A");
  tell({changed});
  next_device(eZellEventType_Device);

  // Two flags change in one list and give one event, with the status before and after. Streaming
  // is gone from the new status and only the other bit is left.
  changed.set_tracking_active(false);
  changed.set_status_bit_4(true);
  tell({changed});
  EXPECT_EQ(application->next_event(), uint32_t{eZellEventType_DeviceStatusChange});
  const auto* status = static_cast<const ZellDeviceStatusChangeEvent*>(application->message.payload);
  EXPECT_EQ(status->previous_status, uint32_t{eZellDeviceStatus_Streaming});
  EXPECT_EQ(status->status, uint32_t{eZellDeviceStatus_Bit4});

  // Only the transform differs now, so there is no second status event.
  place(changed, 5);
  tell({changed});
  EXPECT_EQ(application->next_event(), uint32_t{eZellEventType_DeviceTransformChange});
  EXPECT_EQ(application->message.device_id, 1u);
  expect_no_event();
}

TEST_F(Devices, DescribeThemselvesEvenWhenTheyAreGone) {
  connect();
  Message::Device described = device("0123456789");
  described.set_product_id(77);
  described.set_baseline(64.5f);
  described.set_camera_count(4);
  described.set_transform_available(true);
  place(described, 5);
  tell({described, device("plain")});
  ZellDeviceHandle opened = nullptr, plain = nullptr;
  // Opens the device of the next device event. The events come in the order of the list, so the
  // first call gets the described device and the second the plain one.
  const auto open = [&](ZellDeviceHandle* device) {
    return ZellOpenDevice(application->wait_for<ZellDeviceEvent>(eZellEventType_Device)->device, device);
  };
  ASSERT_EQ(open(&opened), eZellResult_Success);
  ASSERT_EQ(open(&plain), eZellResult_Success);
  // Ends the connection while both handles are open. Everything below has to be answered from what
  // the devices hold themselves.
  application.reset();

  char serial[11] = "unchanged";
  ZellDeviceInfo info{};
  // Too small for the structure: the call refuses and writes the size it needs, 44, into the
  // field. That is why the later calls work without setting it again.
  info.size = 40;
  EXPECT_EQ(ZellGetDeviceInfo(opened, &info), eZellResult_BufferTooSmall);
  EXPECT_EQ(info.size, 44u);
  info.serial = serial;
  // Ten characters and the final zero need 11 bytes. With room for 6 the serial isn't written, not
  // even in part, and the length is corrected to 11 for the next call.
  info.serial_length = 6;
  EXPECT_EQ(ZellGetDeviceInfo(opened, &info), eZellResult_BufferTooSmall);
  EXPECT_STREQ(serial, "unchanged");
  EXPECT_EQ(info.serial_length, 11u);
  EXPECT_EQ(ZellGetDeviceInfo(opened, &info), eZellResult_Success);
  EXPECT_STREQ(serial, "0123456789");
  EXPECT_EQ(info.product_id, 77u);
  // The message gives 64.5 and the structure holds whole numbers a thousand times finer.
  EXPECT_EQ(info.baseline, 64500u);

  uint8_t camera_count = 0;
  EXPECT_EQ(ZellGetDeviceCameraCount(opened, &camera_count), eZellResult_Success);
  EXPECT_EQ(camera_count, 4);
  // This device never said how many cameras it has, and then two are assumed.
  EXPECT_EQ(ZellGetDeviceCameraCount(plain, &camera_count), eZellResult_Success);
  EXPECT_EQ(camera_count, 2);

  std::array<float, 16> transform;
  EXPECT_TRUE(ZellDeviceTransformAvailable(opened));
  EXPECT_EQ(ZellGetDeviceTransform(opened, transform.data()), eZellResult_Success);
  // Stored by columns, so the x of 5 stands in element 12.
  EXPECT_EQ(transform, (std::array<float, 16>{1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, 5, 0, 0, 1}));
  EXPECT_FALSE(ZellDeviceTransformAvailable(plain));
  // The refusal also clears the matrix, so nothing of the transform read before is left in it.
  EXPECT_EQ(ZellGetDeviceTransform(plain, transform.data()), eZellResult_Unsupported);
  EXPECT_EQ(transform, (std::array<float, 16>{}));
  ZellCloseDevice(opened);
  ZellCloseDevice(plain);
}

TEST_F(Devices, ThatMakeNoSenseFailThePollAndStayUnknown) {
  connect();
  Message::Device wrong = device("B");
  // One more than the 8-bit count of ZellGetDeviceCameraCount can hold.
  wrong.set_camera_count(256);
  // This one has a calibration but no image size to go with it.
  Message::Device no_size = device("B");
  no_size.mutable_calibration()->set_kind(3);
  for (const Message::Device& device : {wrong, no_size}) {
    tell({device});
    eZellResult result;
    // Timeouts are passed over until the poll gives the error of the list just sent.
    do {
      result = ZellPollConnection(handle(), 1000, &application->message);
    } while (result == eZellResult_Timeout);
    EXPECT_EQ(result, eZellResult_ProtocolError);
    EXPECT_EQ(device_count(), 0u);
  }
  // A refused list leaves the connection usable, and B is announced as if it had never been heard
  // of.
  tell({device("B")});
  next_device(eZellEventType_Device);
}

// The server gives a client that doesn't choose the device that it likes best.
TEST_F(Devices, ThatSendFramesAnswerForTheClientUnlessItChose) {
  connect();
  tell({device("A"), device("B")});
  const ZellDeviceRef first = application->wait_for<ZellDeviceEvent>(eZellEventType_Device)->device;
  next_device(eZellEventType_Device);
  // Waits for the tracking event, so the frame has been handled by the time the rate is asked for.
  const auto send_frame = [&](const std::string& serial, float frame_rate) {
    Message::Message frame = ScriptedServer::event(Event::Frame);
    frame.set_device_serial(serial);
    frame.mutable_event()->mutable_frame()->set_timestamp(1000);
    frame.mutable_event()->mutable_frame()->set_device_framerate(frame_rate);
    server.send(frame);
    application->wait_for(eZellEventType_Tracking);
  };
  const auto frame_rate = [&] {
    float rate = 0;
    EXPECT_EQ(ZellGetDeviceFrameRate(handle(), &rate), eZellResult_Success);
    return rate;
  };
  // The client has chosen no device, so the one that sends frames is used, though A was announced
  // first.
  send_frame("B", 90);
  EXPECT_EQ(frame_rate(), 90);

  ZellDeviceHandle chosen = nullptr;
  ASSERT_EQ(ZellOpenDevice(first, &chosen), eZellResult_Success);
  EXPECT_EQ(ZellSetPrimaryDevice(handle(), chosen, false), eZellResult_Success);
  // The frame of B comes last and would win if the choice of A didn't count.
  send_frame("A", 120);
  send_frame("B", 60);
  EXPECT_EQ(frame_rate(), 120);
  ZellCloseDevice(chosen);
}

TEST_F(Devices, KeepTheirTemperatures) {
  connect();
  tell({device("A")});
  next_device(eZellEventType_Device);
  const float* temperatures = nullptr;
  int32_t count = 0;
  EXPECT_EQ(ZellGetDeviceTemperatures(handle(), &temperatures, &count), eZellResult_NotAvailable);
  // Both readings carry the device id 1, so only the serial can tell them apart. The reading of 0
  // for the unknown device must not end up with A.
  for (const std::string serial : {"unknown", "A"}) {
    Message::Message readings = ScriptedServer::response(Response::DeviceTemperature);
    readings.set_device_serial(serial);
    Message::DeviceTemperature& temperature = *readings.mutable_response()->mutable_device_temperature();
    temperature.set_device_id(1);  // the server's own number
    temperature.add_temperatures(serial == "A" ? 40.5f : 0.0f);
    server.send(readings);
  }
  // Temperatures raise no event and have to be asked for. This also makes sure that both readings
  // have been handled.
  expect_no_event();
  ASSERT_EQ(ZellGetDeviceTemperatures(handle(), &temperatures, &count), eZellResult_Success);
  ASSERT_EQ(count, 1);
  EXPECT_EQ(temperatures[0], 40.5f);
}

TEST_F(Devices, GiveTheirFramesAtAnyTime) {
  connect();
  tell({device("A")});
  next_device(eZellEventType_Device);
  for (const int64_t time : {1000, 3000}) {
    Message::Message frame = ScriptedServer::event(Event::Frame);
    frame.set_device_serial("A");
    frame.mutable_event()->mutable_frame()->set_timestamp(time);
    frame.mutable_event()->mutable_frame()->add_hands()->set_id(7);
    server.send(frame);
    const auto* event = application->wait_for<ZellTrackingEvent>(eZellEventType_Tracking);
    ASSERT_EQ(event->hand_count, 1u);
    EXPECT_EQ(event->hands->id, 7u);
  }
  // Laid out as the client fills it: the event first and its hands right behind, in one block. The
  // frames have one hand, so this is the size that must be reported.
  struct {
    ZellTrackingEvent event;
    ZellHand hand;
  } buffer;
  uint64_t size = 0;
  EXPECT_EQ(ZellGetFrameSize(handle(), 2000, &size), eZellResult_Success);
  EXPECT_EQ(size, sizeof buffer);
  // 2000 lies between the frames at 1000 and 3000, so the result is computed from both and carries
  // the time that was asked for.
  EXPECT_EQ(ZellInterpolateFrame(handle(), 2000, &buffer.event, size), eZellResult_Success);
  EXPECT_EQ(int64_t{buffer.event.timestamp}, 2000);
  EXPECT_EQ(ZellInterpolateFrameFromTime(handle(), 2500, 1000, &buffer.event, size), eZellResult_Success);
  EXPECT_EQ(int64_t{buffer.event.timestamp}, 2500);
  EXPECT_EQ(ZellInterpolateFrame(handle(), 2000, &buffer.event, 0), eZellResult_BufferTooSmall);
  // The oldest frame is from 1000, and there is nothing before it to start from.
  EXPECT_EQ(ZellInterpolateFrame(handle(), 999, &buffer.event, size), eZellResult_FrameTooOld);

  // When the device goes, its frames go too: the time that worked above has no frame any more.
  tell({});
  EXPECT_EQ(next_device(eZellEventType_DeviceFailure), 1u);
  expect_no_event();
  EXPECT_EQ(ZellInterpolateFrame(handle(), 2000, &buffer.event, size), eZellResult_NoFrameForTime);
}

TEST_F(Devices, MapPointsIntoOneBuffer) {
  connect();
  uint64_t size = 0;
  EXPECT_EQ(ZellGetPointMappingSize(handle(), &size), eZellResult_Success);
  // The size of a mapping without points. It is told even before there is a mapping, while asking
  // for the mapping itself isn't possible yet.
  EXPECT_EQ(size, 48u);
  EXPECT_EQ(ZellGetPointMapping(handle(), nullptr, &size), eZellResult_NotAvailable);

  const auto change = [&](const std::vector<uint32_t>& removed, const std::vector<uint32_t>& ids, int dimension) {
    Message::Message message = ScriptedServer::event(Event::PointMapping);
    Message::PointMapping& points = *message.mutable_event()->mutable_point_mapping();
    points.mutable_removed_point_ids()->Add(removed.begin(), removed.end());
    points.mutable_point_ids()->Add(ids.begin(), ids.end());
    // Coordinates follow from the id, 10 * id + i, so point 3 lies at 30, 31, 32. There are always
    // three for each point, whatever dimension is claimed.
    for (const uint32_t id : ids)
      for (int i = 0; i < 3; ++i) points.add_point_coordinates(static_cast<float>(10 * id + i));
    points.set_point_dimension(dimension);
    points.set_point_format(1);
    points.set_frame_id(5);
    server.send(message);
  };
  change({}, {9, 2}, 3);
  EXPECT_EQ(application->wait_for<ZellPointMappingChangeEvent>(eZellEventType_PointMappingChange)->point_count, 2u);
  // The removal of 9 takes effect although point 4 is turned down for its dimension and no event
  // comes. So 9 and 2 become 2 alone, and then 2 and 3.
  change({9}, {4}, 2);
  expect_no_event();
  change({}, {3}, 3);
  application->wait_for(eZellEventType_PointMappingChange);

  // Room for two points: the 48 bytes of an empty mapping and 40 more. The alignment is needed
  // because the bytes are used as a ZellPointMapping.
  alignas(ZellPointMapping) std::array<uint8_t, 88> buffer;
  auto* mapping = reinterpret_cast<ZellPointMapping*>(buffer.data());
  // One byte short: nothing fits, and the size is set to the 88 that are needed. A null buffer
  // gets the same answer even when the size is right.
  size = 87;
  EXPECT_EQ(ZellGetPointMapping(handle(), mapping, &size), eZellResult_BufferTooSmall);
  EXPECT_EQ(size, 88u);
  EXPECT_EQ(ZellGetPointMapping(handle(), nullptr, &size), eZellResult_BufferTooSmall);
  ASSERT_EQ(ZellGetPointMapping(handle(), mapping, &size), eZellResult_Success);
  EXPECT_EQ(mapping->point_count, 2u);
  EXPECT_EQ(mapping->ids[0], 2u);
  EXPECT_EQ(mapping->ids[1], 3u);
  EXPECT_EQ(mapping->points[1].z, 32);
}

}  // namespace
}  // namespace zell
