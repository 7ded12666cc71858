// What passes between an application and a server.
#include <gmock/gmock.h>

#include <cmath>
#include <functional>

#include "tests/client/ScriptedServer.h"

namespace zell {
namespace {

using Request = Message::RequestTypeScope;
using Response = Message::ResponseTypeScope;
using Event = Message::EventTypeScope;

// The application is a pointer so that a test can first set up the server's welcome, status and
// devices, which a connecting client sees. Members are destroyed in reverse order, so the
// application goes before the server it talks to.
class Session : public testing::Test {
 protected:
  // Returns once the server has received the client's device request, so that what a test then
  // takes with next() was sent after the connection began.
  void connect(uint32_t flags = 0) {
    application = std::make_unique<Application>(server, flags);
    application->wait_for(eZellEventType_Connection);
    server.next(Request::Device);
  }
  ZellConnectionHandle handle() const { return application->connection; }

  ScriptedServer server;
  std::unique_ptr<Application> application;
};

TEST_F(Session, BeginsWithTheServersWelcome) {
  // Made by hand instead of with connect(), because the first checks need a connection that exists
  // but isn't open yet.
  Application opened(server.settings(), eZellConnectionFlag_FiducialTracking, eZellCoordinateOrigin_PrimaryCamera);
  ZellVersion version;
  EXPECT_EQ(ZellGetVersion(opened.connection, eZellVersionPart_ServerLibrary, &version), eZellResult_NotAuthenticated);
  // The length 24 counts the 23 characters and the terminating null. The server gets the text
  // without its spaces, as the check of metadata() below shows, so the JSON is read and written
  // anew. Once the connection is open, metadata is refused.
  EXPECT_EQ(ZellSetConnectionMetadata(opened.connection, R"( {"headset_name" : "N"})", 24), eZellResult_Success);
  EXPECT_EQ(ZellPollConnection(opened.connection, 0, &opened.message), eZellResult_NotConnected);
  ZellOpenConnection(opened.connection);
  EXPECT_EQ(ZellSetConnectionMetadata(opened.connection, "{}", 2), eZellResult_Unsupported);
  server.welcome.set_connection_flags(5);
  // The flags in the event are those of the server's welcome, not those that the application was
  // created with.
  EXPECT_EQ(opened.wait_for<ZellConnectionEvent>(eZellEventType_Connection)->flags, 5u);

  const Message::Request request = server.next(Request::Authenticate).request();
  EXPECT_EQ(request.request_number(), 1u);
  const Message::AuthenticateRequest& client = request.authenticate();
  EXPECT_EQ(client.constant_1(), 9999u);
  EXPECT_EQ(client.constant_2(), 111u);
  EXPECT_EQ(client.client_name(), "zell_client");
  EXPECT_EQ(client.app_name(), "client_test");
  EXPECT_EQ(client.protocol_version(), "3.1.0");
  EXPECT_EQ(client.software_version(), "6.2.0");
  EXPECT_EQ(client.capabilities(), 2u);
  EXPECT_EQ(client.origin(), Message::CoordinateOriginScope::CamZero);
  EXPECT_EQ(client.metadata(), R"({"headset_name":"N"})");
  // The ping carries the client's own clock. A minute of tolerance, in microseconds, keeps a slow
  // machine from failing the test.
  EXPECT_LT(std::abs(client.ping().client_time() - ZellGetNow()), 60'000'000);

  ZellConnectionInfo info{sizeof info, 0};
  EXPECT_EQ(ZellGetConnectionInfo(opened.connection, &info), eZellResult_Success);
  EXPECT_EQ(info.status, static_cast<uint32_t>(eZellConnectionStatus_Connected));
  // The same call gave NotAuthenticated at the top: the server's version is known only after its
  // welcome.
  EXPECT_EQ(ZellGetVersion(opened.connection, eZellVersionPart_ServerLibrary, &version), eZellResult_Success);
  EXPECT_EQ(version.patch, 1);
}

TEST_F(Session, SendsWhatTheApplicationAsksFor) {
  server.add_device("S1");
  connect();
  ZellDeviceHandle device = nullptr;
  ASSERT_EQ(ZellOpenDevice(application->wait_for<ZellDeviceEvent>(eZellEventType_Device)->device, &device),
            eZellResult_Success);

  // The null pointer ends the list, so two hints are sent and not three.
  const char* const hints[] = {"high_hand_fidelity", "robust", nullptr};
  const ZellVariant number{eZellValueType_Int32, {.int32 = -5}}, text{eZellValueType_String, {.string = "on"}};
  const ZellTelemetryRecord telemetry{1, 2, 3, 4, "five", 6, "seven"};
  // Each case has a call, the type of request that it must cause, a check of the content and the
  // serial number that the message must be addressed to, empty when it names no device. The order
  // matters, as the cases share a connection. The first sets policies 0x18; the tracking mode then
  // adds 0x100 and clears 4, and its request reports 0x118. Subscription requests carry the whole
  // list of devices: one after subscribing, none after unsubscribing, one again after the primary
  // device is set.
  const struct {
    std::function<eZellResult()> call;
    Request::RequestType type;
    std::function<bool(const Message::Request&)> is_right;
    const char* serial = "";
  } cases[] = {
      {[&] { return ZellSetPolicyFlags(handle(), 0x18, 0x40); }, Request::Policy,
       [](const auto& r) { return r.policy_flags() == 0x18 && r.policy_set() == 0x18 && r.policy_clear() == 0x40; }},
      {[&] { return ZellSetTrackingModeEx(handle(), device, eZellTrackingMode_ScreenTop); }, Request::Policy,
       [](const auto& r) { return r.policy_flags() == 0x118 && r.policy_set() == 0x100 && r.policy_clear() == 4; },
       "S1"},
      {[&] { return ZellSetPause(handle(), true); }, Request::Pipeline,
       [](const auto& r) { return r.pipeline_action() == 1 && !r.has_client_id(); }},
      {[&] { return ZellSetPause(handle(), false); }, Request::Pipeline,
       [](const auto& r) { return r.pipeline_action() == 2; }},
      {[&] { return ZellSetDeviceHints(handle(), device, hints); }, Request::DeviceHints,
       [](const auto& r) { return r.device_hints_size() == 2 && r.device_hints(1) == "robust"; }, "S1"},
      {[&] { return ZellSetClassifierThresholds(handle(), 1, 0.25f); }, Request::ClassifierThresholds,
       [](const auto& r) {
         // Both 1 and 0.25 have an exact binary form, so the floats can be compared with ==.
         return r.classifier_thresholds().init_threshold() == 1 && r.classifier_thresholds().kill_threshold() == 0.25f;
       }},
      {[&] { return ZellSubscribeEvents(handle(), device); }, Request::SubscribedEvents,
       [](const auto& r) { return r.subscribed_devices_size() == 1 && r.subscribed_devices(0) == "S1"; }},
      {[&] { return ZellUnsubscribeEvents(handle(), device); }, Request::SubscribedEvents,
       [](const auto& r) { return r.subscribed_devices_size() == 0; }},
      {[&] { return ZellSetPrimaryDevice(handle(), device, true); }, Request::SubscribedEvents,
       [](const auto& r) { return r.subscribed_devices_size() == 1; }},
      {[&] { return ZellRequestConfigValue(handle(), "k", nullptr); }, Request::Config,
       [](const auto& r) { return r.config().keys(0) == "k"; }},
      {[&] { return ZellSaveConfigValue(handle(), "k", &number, nullptr); }, Request::ConfigChange,
       [](const auto& r) { return r.config_change().settings(0).value().int32_value() == -5; }},
      {[&] { return ZellSaveConfigValue(handle(), "k", &text, nullptr); }, Request::ConfigChange,
       [](const auto& r) { return r.config_change().settings(0).value().string_value() == "on"; }},
      {[&] { return ZellTelemetryProfiling(handle(), &telemetry); }, Request::TelemetryProfiling,
       [](const auto& r) {
         // Each value equals the position of its field, so two fields that were swapped would
         // show.
         const auto& t = r.telemetry();
         return t.member_1() == 1 && t.member_3() == 3 && t.member_5() == "five" && t.member_7() == "seven";
       }},
  };
  for (const auto& test : cases) {
    EXPECT_EQ(test.call(), eZellResult_Success) << test.type;
    // Keeps the whole message and not just the request, because the serial number stands outside
    // the request.
    const Message::Message message = server.next(test.type);
    EXPECT_TRUE(test.is_right(message.request())) << test.type;
    EXPECT_EQ(message.device_serial(), test.serial) << test.type;
  }
  // The connection is still there at this point; the fixture destroys it after the test body.
  ZellCloseDevice(device);
}

TEST_F(Session, TurnsMessagesIntoEvents) {
  connect();
  using Answer = std::function<void(Message::Response&)>;
  // Sends a response of the given type with the fixed request number 9. The configuration events
  // have to bring that number back as their request_id, which is how an application matches an
  // answer to its question.
  const auto answer = [&](Response::ResponseType type, const Answer& fill) {
    Message::Message message = ScriptedServer::response(type);
    message.mutable_response()->set_request_number(9);
    fill(*message.mutable_response());
    server.send(message);
  };
  // Sends one setting and returns the value that the application gets for it. A string in it is
  // only a pointer, so callers compare it before they poll again.
  const auto config = [&](const std::function<void(Message::Value&)>& fill) {
    answer(Response::Config, [&](auto& response) {
      Message::KeyValue& setting = *response.mutable_config()->add_settings();
      setting.set_key("k");
      fill(*setting.mutable_value());
    });
    const auto* event = application->wait_for<ZellConfigResponseEvent>(eZellEventType_ConfigResponse);
    EXPECT_EQ(event->request_id, 9u);
    return event->value;
  };
  EXPECT_TRUE(config([](auto& value) { value.set_bool_value(true); }).value.boolean);
  EXPECT_EQ(config([](auto& value) { value.set_int32_value(-3); }).value.int32, -3);
  // The protocol's double arrives as a 32-bit float. 2.5 survives that exactly.
  EXPECT_EQ(config([](auto& value) { value.set_double_value(2.5); }).value.float32, 2.5f);
  EXPECT_STREQ(config([](auto& value) { value.set_string_value("text"); }).value.string, "text");
  // A 64-bit integer has no counterpart among the values for applications. The event still comes,
  // but its type is None.
  EXPECT_EQ(config([](auto& value) { value.set_int64_value(1); }).type, static_cast<uint32_t>(eZellValueType_None));

  // The status tells whether the response names a changed key: true with "k" in the list, false
  // for the empty response that follows.
  answer(Response::ConfigChange, [](auto& response) { response.mutable_config_change()->add_keys("k"); });
  EXPECT_TRUE(application->wait_for<ZellConfigChangeEvent>(eZellEventType_ConfigChange)->status);
  answer(Response::ConfigChange, [](auto&) {});
  EXPECT_FALSE(application->wait_for<ZellConfigChangeEvent>(eZellEventType_ConfigChange)->status);

  // Two log messages in one protocol message make one event that holds both, in the order in which
  // they were sent.
  Message::Message logs = ScriptedServer::event(Event::LogMessages);
  for (const char* text : {"first", "second"}) {
    Message::LogMessage& log = *logs.mutable_event()->mutable_log_messages()->add_messages();
    log.set_severity(2);
    log.set_text(text);
  }
  server.send(logs);
  const auto* events = application->wait_for<ZellLogEvents>(eZellEventType_LogEvents);
  ASSERT_EQ(events->count, 2u);
  EXPECT_STREQ(events->events[0].message, "first");
  EXPECT_STREQ(events->events[1].message, "second");

  // The stage reaches the application as a plain number, 1 for the tracking queue.
  Message::Message dropped = ScriptedServer::event(Event::DroppedFrame);
  dropped.mutable_event()->mutable_dropped_frame()->set_frame_id(12);
  dropped.mutable_event()->mutable_dropped_frame()->set_stage(Message::FrameDropStageScope::TrackingQueue);
  server.send(dropped);
  EXPECT_EQ(application->wait_for<ZellDroppedFrameEvent>(eZellEventType_DroppedFrame)->stage, 1u);

  // The server's policy event brings the application no event, so this poll uses up its 100 ms.
  // The client sends a request of its own instead; with policy_set at 0 it turns no policy on.
  server.send(ScriptedServer::event(Event::Policy));
  EXPECT_EQ(ZellPollConnection(handle(), 100, &application->message), eZellResult_Timeout);
  EXPECT_EQ(server.next(Request::Policy).request().policy_set(), 0u) << "asks what the policies are now";
}

TEST_F(Session, CorrectsTimesByTheHeartbeat) {
  // This is 5000 seconds, far more than the 60 seconds of tolerance below, so a timestamp that was
  // passed on uncorrected would fail the test.
  constexpr int64_t kAhead = 5'000'000'000;  // microseconds that the server's clock is ahead
  // The welcome pairs the server's time with the client's time, and their difference is the
  // correction. It has to be filled in before connect(), since that is when the client reads it.
  // The reading below is stamped 5000 seconds ahead and must come out close to the client's
  // present time.
  server.welcome.mutable_heartbeat()->set_server_time(ZellClockNow() + kAhead);
  server.welcome.mutable_heartbeat()->mutable_ping()->set_client_time(ZellClockNow());
  connect();
  Message::Message reading = ScriptedServer::event(Event::IMUReading);
  reading.mutable_event()->mutable_imu_reading()->set_timestamp(ZellClockNow() + kAhead);
  server.send(reading);
  const int64_t timestamp = application->wait_for<ZellIMUEvent>(eZellEventType_IMU)->timestamp;
  EXPECT_LT(std::abs(timestamp - ZellClockNow()), 60'000'000);
}

TEST_F(Session, TellsTheTrackingModeWhenItChangesOrIsAskedFor) {
  server.add_device("S1");
  connect();
  // Only when the device is known can the serial number in the policy messages be matched to a
  // device.
  application->wait_for(eZellEventType_Device);
  // Plays the server reporting the policies of S1. Each report must also reach the application as
  // a policy event with the same flags, whether or not the mode changed.
  const auto tell = [&](uint32_t flags) {
    Message::Message policy = ScriptedServer::response(Response::Policy);
    policy.set_device_serial("S1");
    policy.mutable_response()->set_policy_flags(flags);
    server.send(policy);
    EXPECT_EQ(application->wait_for<ZellPolicyEvent>(eZellEventType_Policy)->current_policy, flags);
  };
  const auto mode = [&] {
    const auto* event = application->wait_for<ZellTrackingModeEvent>(eZellEventType_TrackingMode);
    // The event has to say which device the mode belongs to; 0 would mean none.
    EXPECT_NE(application->message.device_id, 0u);
    return event->current_tracking_mode;
  };
  tell(eZellPolicyFlag_HeadMountedTracking);
  EXPECT_EQ(mode(), static_cast<uint32_t>(eZellTrackingMode_HMD));
  tell(eZellPolicyFlag_HeadMountedTracking);
  tell(eZellPolicyFlag_ScreenTopTracking);  // nothing between them: the mode was the same
  EXPECT_EQ(mode(), static_cast<uint32_t>(eZellTrackingMode_ScreenTop));
  EXPECT_EQ(ZellGetTrackingMode(handle()), eZellResult_Success);
  // Waits until the question has reached the server, so that the report below counts as the answer
  // to it.
  server.next(Request::Policy);
  // The flags are the same as in the last report, yet a mode event follows, because the
  // application asked.
  tell(eZellPolicyFlag_ScreenTopTracking);
  EXPECT_EQ(mode(), static_cast<uint32_t>(eZellTrackingMode_ScreenTop));
}

TEST_F(Session, KeepsTheTrackingModeWhenToldOfNoDeviceInParticular) {
  server.add_device("S1");
  // With this flag the application handles several devices itself, so it opens S1 and names it as
  // primary below.
  connect(eZellConnectionFlag_MultiDeviceAware);
  ZellDeviceHandle device = nullptr;
  ASSERT_EQ(ZellOpenDevice(application->wait_for<ZellDeviceEvent>(eZellEventType_Device)->device, &device),
            eZellResult_Success);
  ASSERT_EQ(ZellSetPrimaryDevice(handle(), device, true), eZellResult_Success);
  // Unlike its namesake in the test before, this one may leave out the serial number, and it
  // doesn't wait for the policy event.
  const auto tell = [&](const std::string& serial, uint32_t flags) {
    Message::Message policy = ScriptedServer::response(Response::Policy);
    if (!serial.empty()) policy.set_device_serial(serial);
    policy.mutable_response()->set_policy_flags(flags);
    server.send(policy);
  };
  const auto mode = [&] {
    return application->wait_for<ZellTrackingModeEvent>(eZellEventType_TrackingMode)->current_tracking_mode;
  };
  tell("S1", eZellPolicyFlag_HeadMountedTracking);
  EXPECT_EQ(mode(), static_cast<uint32_t>(eZellTrackingMode_HMD));
  // Names no device, and its flags have neither of the two mode bits. If S1 took its mode from
  // this message, a mode event would come before the one for ScreenTop, and the next mode() would
  // return the wrong one.
  tell("", eZellPolicyFlag_Images);
  tell("S1", eZellPolicyFlag_ScreenTopTracking);
  EXPECT_EQ(mode(), static_cast<uint32_t>(eZellTrackingMode_ScreenTop));

  // The call takes no device. The request that it causes is addressed to the primary one.
  EXPECT_EQ(ZellGetTrackingMode(handle()), eZellResult_Success);
  EXPECT_EQ(server.next(Request::Policy).device_serial(), "S1");
  ZellCloseDevice(device);
}

TEST_F(Session, LosesOnlyTheMessageThatIsDamaged) {
  server.add_device("S1");
  connect();
  application->wait_for(eZellEventType_Device);
  // The bytes of an intact device list with S1 in it. The test sends them once cut short and twice
  // whole.
  const std::string list = [&] {
    Message::Message message = ScriptedServer::event(Event::Device);
    *message.mutable_event()->mutable_devices() = server.devices;
    return message.SerializeAsString();
  }();
  server.send(1, {list.data(), list.size() - 1});  // must not make the device look lost
  // A byte with its top bit set promises another one in protobuf's encoding of numbers, so this
  // can't be parsed.
  server.send(1, {"\xff", 1});
  // No bytes at all are a valid protobuf message, but one with nothing in it.
  server.send(1, {});
  // Types 2 and 4 carry parts of images: first an empty part, then a last part whose bytes are no
  // image.
  server.send(2, {});
  server.send(4, {"no image", 8});
  server.send(1, {list.data(), list.size()});
  server.send(1, {list.data(), list.size()});  // twice is no news
  // Serves as a marker. Messages are handled in order, so if one of those above had caused an
  // event, next_event() would return that and not the log event.
  Message::Message log = ScriptedServer::event(Event::LogMessage);
  log.mutable_event()->mutable_log_message()->set_text("still here");
  server.send(log);
  EXPECT_EQ(application->next_event(), static_cast<uint32_t>(eZellEventType_LogEvent));
}

TEST_F(Session, TellsWhyAServerOfAnotherVersionDoesNot) {
  server.status = -1;
  server.welcome.set_protocol_version("2.0.0");
  // Doesn't use connect(), which would wait for a connection event that this server never causes.
  application = std::make_unique<Application>(server);
  ZellConnectionMessage& message = application->message;
  eZellResult result;
  // Time-outs are normal until the welcome has arrived. The first other result is the one to
  // check.
  do {
    result = ZellPollConnection(handle(), 100, &message);
  } while (result == eZellResult_Timeout);
  EXPECT_EQ(result, eZellResult_ProtocolError);
  // The failing poll brings no event with it. The explanation is already queued as a log event,
  // which is why the next poll finds it without waiting.
  EXPECT_EQ(message.type, 0u);
  ASSERT_EQ(ZellPollConnection(handle(), 0, &message), eZellResult_Success);
  ASSERT_EQ(message.type, static_cast<uint32_t>(eZellEventType_LogEvent));
  EXPECT_THAT(+static_cast<const ZellLogEvent*>(message.payload)->message,  // + copies what is not aligned
              testing::HasSubstr("Server protocol version:2.0.0"));
  // The status starts at 1 so that the 0 below must have been written by the call.
  ZellConnectionInfo info{sizeof info, 1};
  ZellGetConnectionInfo(handle(), &info);
  EXPECT_EQ(info.status, 0u);
  EXPECT_EQ(ZellPollConnection(handle(), 10, &message), eZellResult_Timeout) << "doesn't ask again at once";
}

TEST_F(Session, OutlivesTheServer) {
  connect();
  EXPECT_EQ(ZellSetPolicyFlags(handle(), eZellPolicyFlag_Images, 0), eZellResult_Success);
  EXPECT_EQ(ZellSetPolicyFlags(handle(), eZellPolicyFlag_AllowPauseResume, 0), eZellResult_Success);
  // Both requests are taken before the server stops, so those read after the restart are new ones.
  server.next(Request::Policy);
  server.next(Request::Policy);
  server.stop();
  application->wait_for(eZellEventType_ConnectionLost);
  // Pausing is an action that needs the server now, so it fails. A tracking mode can be
  // remembered, so the next call succeeds although nothing can be sent.
  EXPECT_EQ(ZellSetPause(handle(), true), eZellResult_NotConnected);
  EXPECT_EQ(ZellSetTrackingMode(handle(), eZellTrackingMode_HMD), eZellResult_Success) << "a wish for later";

  server.start();
  application->wait_for(eZellEventType_Connection);
  // The set value is exactly 2, the flag for images. The other flag that was asked for before the
  // loss isn't requested again.
  EXPECT_EQ(server.next(Request::Policy).request().policy_set(), 2u) << "images are still wanted";
  // The mode chosen while the server was away follows in a request of its own, which sets the bit
  // for HMD and clears the one for ScreenTop.
  const Message::Request wish = server.next(Request::Policy).request();
  EXPECT_EQ(wish.policy_set(), 4u);
  EXPECT_EQ(wish.policy_clear(), 0x100u);
}

}  // namespace
}  // namespace zell
