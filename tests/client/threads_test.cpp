// Many threads on one connection, and many connections one after the other.
#include <array>
#include <atomic>
#include <thread>

#include "tests/CapturedLog.h"
#include "tests/client/ScriptedServer.h"
#include "tests/wire/net/Support.h"
#include "wire/conversions/ZellCProtobuf.h"

namespace zell {
namespace {

using vek::net::entriesOf;

// What an application thread may do at any time.
void use_everything(ZellConnectionHandle connection) {
  // Goes in as the room in the array and comes back as a number of devices. The loop keeps to the
  // smaller of that and the array's size.
  uint32_t count = 4;
  std::array<ZellDeviceRef, 4> devices{};
  ZellGetDeviceList(connection, devices.data(), &count);
  for (uint32_t i = 0; i < std::min<uint32_t>(count, devices.size()); ++i) {
    ZellDeviceHandle device = nullptr;
    // A device may vanish between being listed and being opened, so failure here is expected.
    if (ZellOpenDevice(devices[i], &device) != eZellResult_Success) continue;
    ZellDeviceInfo info{};
    info.size = sizeof info;
    ZellGetDeviceInfo(device, &info);
    ZellSubscribeEvents(connection, device);
    ZellUnsubscribeEvents(connection, device);
    ZellGetTrackingModeEx(connection, device);
    ZellCloseDevice(device);
  }
  // Serves as aligned storage for an event with a few hands. Its content and the results of the
  // calls below are ignored: they depend on what the other threads and the server are doing.
  std::array<ZellHand, 4> buffer;
  ZellInterpolateFrame(connection, ZellGetNow(), reinterpret_cast<ZellTrackingEvent*>(buffer.data()), sizeof buffer);
  float matrix[16];
  ZellCameraMatrix(connection, eZellCamera_Left, matrix);
  ZellPixelToRectilinear(connection, eZellCamera_Right, {1, 2, 0});
  ZellSetPolicyFlags(connection, eZellPolicyFlag_Images, 0);
  ZellSetTrackingMode(connection, eZellTrackingMode_HMD);
  ZellSetAllocator(connection, nullptr);
  ZellRequestConfigValue(connection, "k", nullptr);
  ZellConnectionInfo info{sizeof info, 0};
  ZellGetConnectionInfo(connection, &info);
  ZellVersion version;
  ZellGetVersion(connection, eZellVersionPart_ServerLibrary, &version);
}

// Sends a frame with one hand, stamped with the present time, as coming from the given device. The
// frame only points to the hand, which has to live until the conversion has copied it into the
// message.
void send_frame(ScriptedServer& server, const std::string& serial) {
  ZellHand hand{};
  const ZellTrackingEvent frame{nullptr, 1, ZellClockNow(), 1, 1, &hand, 90};
  Message::Message message = ScriptedServer::event(ScriptedServer::Event::Frame);
  message.set_device_serial(serial);
  TrackingEvent_ToPB(*message.mutable_event()->mutable_frame(), frame, 90);
  server.send(message);
}

TEST(Threads, EightUseAConnectionWhileOnePolls) {
  const CapturedLog log;  // of requests while the server is away
  ScriptedServer server;
  server.add_device("S1");
  server.add_device("S2");
  Application application(server);
  application.wait_for(eZellEventType_Device);

  std::atomic<bool> done{false};
  {
    // The threads are joined at the end of this block. So done must be set inside it, or the block
    // would never end, and the application outlives its users.
    std::vector<std::jthread> threads;
    for (int i = 0; i < 8; ++i) {
      threads.emplace_back([&] {
        while (!done) use_everything(application.connection);
      });
    }
    for (int i = 0; i < 300; ++i) {
      send_frame(server, i % 2 ? "S1" : "S2");
      if (i % 50 == 0) {  // a device comes and goes
        // The list replaces the one before it: S2 alone at 0, 100 and 200, S1 alone at 50, 150 and
        // 250. So each time one device is lost while the threads may have it open.
        Message::Message list = ScriptedServer::event(ScriptedServer::Event::Device);
        list.mutable_event()->mutable_devices()->add_devices()->set_serial_number(i % 100 ? "S1" : "S2");
        server.send(list);
      }
      if (i == 150) {
        server.stop();
        server.start();
      }
      ZellPollConnection(application.connection, 1, &application.message);
    }
    done = true;
  }
  // After the restart the client may still be connecting, so frames are sent again and again until
  // one arrives.
  EXPECT_TRUE(vek::net::eventually([&] {
    send_frame(server, "S1");
    ZellPollConnection(application.connection, 1, &application.message);
    return application.message.type == eZellEventType_Tracking;
  }));
}

TEST(Threads, AndDescriptorsGoWithTheirConnection) {
  // Linux lists a process's threads and open descriptors in these directories, one entry for each.
  const size_t threads = entriesOf("/proc/self/task");
  const size_t descriptors = entriesOf("/proc/self/fd");
  for (int i = 0; i < 200; ++i) {
    // Nobody listens there. Every third connection is given up while it still begins.
    Application application(i % 2 ? R"({"tracking_server_ip": "127.99.98.97"})" : R"({"tracking_server_ip": ""})");
    ZellOpenConnection(application.connection);
    for (int poll = 0; poll < i % 3; ++poll) ZellPollConnection(application.connection, 2, &application.message);
  }
  // Destroying the application must have ended its thread by now. One thread left behind in each
  // round would make 200 more.
  EXPECT_EQ(entriesOf("/proc/self/task"), threads);
  EXPECT_EQ(entriesOf("/proc/self/fd"), descriptors);
}

}  // namespace
}  // namespace zell
