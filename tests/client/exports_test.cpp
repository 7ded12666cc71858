// What every exported function answers to handles and arguments that won't do.
#include <cmath>
#include <functional>

#include "client/session/ZellConnection.h"
#include "client/session/ZellDevice.h"
#include "tests/client/ScriptedServer.h"
#include "wire/conversions/ZellCProtobuf.h"

namespace zell {
namespace {

constexpr eZellResult kOk = eZellResult_Success;
constexpr eZellResult kInternal = eZellResult_InternalError;
constexpr eZellResult kInvalid = eZellResult_InvalidArgument;
constexpr eZellResult kTooSmall = eZellResult_BufferTooSmall;
constexpr eZellResult kNotConnected = eZellResult_NotConnected;

// Room for whatever a function writes.
class Exports : public testing::Test {
 protected:
  ZellConnectionMessage message{};
  // The first field tells the function how large the caller's structure is and has to be set
  // before the call.
  ZellConnectionInfo info{sizeof info, 0};
  ZellVersion version{};
  ZellVariant value{eZellValueType_Boolean, {.boolean = true}};
  ZellTelemetryRecord telemetry{1, 2, 3, 4, "five", 6, "seven"};
  ZellTrackingEvent frame{};
  ZellHeadPoseEvent pose{};
  // A list without hints: no count is passed, so the null pointer marks the end.
  const char* hints[1] = {nullptr};
  const char* text = nullptr;
  const float* temperatures = nullptr;
  int32_t temperature_count = 0;
  float number = 0;
  // Room for a frame without hands.
  uint64_t size = sizeof frame;
  uint32_t count = 0;
  ZellDeviceRef references[2]{};
  // Made by hand, without a server or a connection, so that calls which need a device fail because
  // of the connection and not for lack of a device. The reference takes over the new object and
  // frees it.
  DeviceReference device = DeviceReference::Adopt(new ZellDevice(1, {.serial = "S1"}));
};

TEST_F(Exports, RefuseHandlesWithoutAConnection) {
  using Handle = ZellConnectionHandle;
  // Borrowed from the fixture, which keeps the device alive for the whole test.
  const ZellDeviceHandle d = device.get();
  // Each function is called with three handles: null, a box that holds no connection, and a
  // connection that was never opened. The last answer differs the most and is given in each row,
  // while the other two have defaults. The functions without support say so for all three handles,
  // and ZellSetTrackingMode works before opening although its Ex form doesn't.
  const struct {
    const char* function;
    std::function<eZellResult(Handle)> call;
    eZellResult without_session;
    eZellResult without_object = kNotConnected;
    eZellResult for_null = kInvalid;
  } cases[] = {
      {"Poll", [&](Handle h) { return ZellPollConnection(h, 0, &message); }, kNotConnected},
      {"GetConnectionInfo", [&](Handle h) { return ZellGetConnectionInfo(h, &info); }, kOk},
      {"GetVersion", [&](Handle h) { return ZellGetVersion(h, 3, &version); }, eZellResult_NotAuthenticated},
      {"SetConnectionMetadata", [&](Handle h) { return ZellSetConnectionMetadata(h, "{}", 2); }, kOk, kInvalid},
      {"SetAllocator", [&](Handle h) { return ZellSetAllocator(h, nullptr); }, kOk},
      {"GetDeviceList", [&](Handle h) { return ZellGetDeviceList(h, references, &count); }, kNotConnected},
      {"SetPrimaryDevice", [&](Handle h) { return ZellSetPrimaryDevice(h, d, false); }, kInternal},
      {"SubscribeEvents", [&](Handle h) { return ZellSubscribeEvents(h, d); }, kInternal},
      {"UnsubscribeEvents", [&](Handle h) { return ZellUnsubscribeEvents(h, d); }, kInternal},
      {"SetDeviceHints", [&](Handle h) { return ZellSetDeviceHints(h, d, hints); }, kInternal, kInvalid},
      {"GetDeviceFrameRate", [&](Handle h) { return ZellGetDeviceFrameRate(h, &number); }, kInternal},
      {"GetDeviceFrameRateEx", [&](Handle h) { return ZellGetDeviceFrameRateEx(h, d, &number); }, kInternal},
      {"GetDeviceTemperatures",
       [&](Handle h) { return ZellGetDeviceTemperatures(h, &temperatures, &temperature_count); }, kInternal},
      {"GetDeviceTemperaturesEx",
       [&](Handle h) { return ZellGetDeviceTemperaturesEx(h, d, &temperatures, &temperature_count); }, kInternal},
      {"TelemetryProfiling", [&](Handle h) { return ZellTelemetryProfiling(h, &telemetry); }, kNotConnected},
      {"SetPolicyFlags", [&](Handle h) { return ZellSetPolicyFlags(h, 2, 4); }, kNotConnected},
      {"SetPolicyFlagsEx", [&](Handle h) { return ZellSetPolicyFlagsEx(h, d, 2, 4); }, kNotConnected},
      {"SetTrackingMode", [&](Handle h) { return ZellSetTrackingMode(h, 0); }, kOk},
      {"SetTrackingModeEx", [&](Handle h) { return ZellSetTrackingModeEx(h, d, 0); }, kNotConnected},
      {"GetTrackingMode", [&](Handle h) { return ZellGetTrackingMode(h); }, kNotConnected},
      {"GetTrackingModeEx", [&](Handle h) { return ZellGetTrackingModeEx(h, d); }, kNotConnected},
      {"SetPause", [&](Handle h) { return ZellSetPause(h, true); }, kNotConnected},
      {"SetClassifierThresholds", [&](Handle h) { return ZellSetClassifierThresholds(h, 1, 0); }, kNotConnected,
       kInvalid},
      {"SetClassifierThresholdsEx", [&](Handle h) { return ZellSetClassifierThresholdsEx(h, d, 1, 0); }, kNotConnected,
       kInvalid},
      {"RequestConfigValue", [&](Handle h) { return ZellRequestConfigValue(h, "k", &count); }, kNotConnected},
      {"SaveConfigValue", [&](Handle h) { return ZellSaveConfigValue(h, "k", &value, &count); }, kNotConnected},
      {"GetFrameSize", [&](Handle h) { return ZellGetFrameSize(h, 0, &size); }, kNotConnected},
      {"GetFrameSizeEx", [&](Handle h) { return ZellGetFrameSizeEx(h, d, 0, &size); }, kNotConnected},
      {"InterpolateFrame", [&](Handle h) { return ZellInterpolateFrame(h, 0, &frame, size); }, kNotConnected},
      {"InterpolateFrameEx", [&](Handle h) { return ZellInterpolateFrameEx(h, d, 0, &frame, size); }, kNotConnected},
      {"InterpolateFrameFromTime", [&](Handle h) { return ZellInterpolateFrameFromTime(h, 0, 0, &frame, size); },
       kNotConnected},
      {"InterpolateFrameFromTimeEx", [&](Handle h) { return ZellInterpolateFrameFromTimeEx(h, d, 0, 0, &frame, size); },
       kNotConnected},
      {"InterpolateHeadPose", [&](Handle h) { return ZellInterpolateHeadPose(h, 0, &pose); }, eZellResult_Unsupported,
       eZellResult_Unsupported, eZellResult_Unsupported},
      {"InterpolateHeadPoseEx", [&](Handle h) { return ZellInterpolateHeadPoseEx(h, d, 0, &pose); },
       eZellResult_Unsupported, eZellResult_Unsupported, eZellResult_Unsupported},
      {"InterpolateEyePositions", [&](Handle h) { return ZellInterpolateEyePositions(h, 0, nullptr); },
       eZellResult_Unsupported, eZellResult_Unsupported, eZellResult_Unsupported},
      {"GetRawCalibration", [&](Handle h) { return ZellGetRawCalibration(h, &text); }, kInternal},
      {"GetRawCalibrationEx", [&](Handle h) { return ZellGetRawCalibrationEx(h, d, &text); }, kInternal},
      {"GetPointMappingSize", [&](Handle h) { return ZellGetPointMappingSize(h, &size); }, kNotConnected},
      {"GetPointMapping", [&](Handle h) { return ZellGetPointMapping(h, nullptr, &size); }, kNotConnected},
      {"OpenConnection", [&](Handle h) { return ZellOpenConnection(h); }, kOk},  // last: it changes the answers
  };
  // Created but not opened. Some settings are accepted at this stage, since they can be made
  // before there is a session.
  const Application fresh("{}");
  // The handle itself isn't null here, only what it holds, so a check of the pointer alone
  // wouldn't be enough.
  ZellConnectionBox without_object{nullptr};
  // The calls capture the fields of the fixture by reference, so what one of them writes is what
  // the next one finds. Keep that in mind when adding or moving rows.
  for (const auto& test : cases) {
    EXPECT_EQ(test.call(nullptr), test.for_null) << test.function;
    EXPECT_EQ(test.call(&without_object), test.without_object) << test.function;
    EXPECT_EQ(test.call(fresh.connection), test.without_session) << test.function;
  }
  // These functions return no result code, so they can only be judged by what they write.
  for (const Handle handle : {Handle(), &without_object}) {
    ZellCloseConnection(handle);
    // A mark in the first element shows that the matrix functions leave the caller's memory alone
    // when there is no connection.
    float matrix[16] = {5};
    for (const auto function :
         {ZellExtrinsicCameraMatrix, ZellCameraMatrix, ZellScaleOffsetMatrix, ZellDistortionCoeffs})
      function(handle, eZellCamera_Left, matrix);
    EXPECT_EQ(matrix[0], 5);
    for (const auto function : {ZellPixelToRectilinear, ZellRectilinearToPixel}) {
      // The same answer as for a device without a calibration: no direction, but a z of 1.
      const ZellVector nowhere = function(handle, eZellCamera_Left, {});
      EXPECT_TRUE(std::isnan(nowhere.x) && std::isnan(nowhere.y) && nowhere.z == 1);
    }
  }
  // Null is accepted here and does nothing, so that an application can clean up what it never got.
  // Coming through these calls without a crash is the whole test.
  ZellDestroyConnection(nullptr);
  ZellCloseDevice(nullptr);
  ZellDestroyClockRebaser(nullptr);
  EXPECT_FALSE(ZellDeviceTransformAvailable(nullptr));
}

TEST_F(Exports, RefuseArgumentsThatWontDo) {
  const Application fresh("{}");
  const ZellConnectionHandle h = fresh.connection;
  const ZellDeviceHandle d = device.get();
  // A copy with a value in it: the refused ZellCreateConnection has to set it to null, which is
  // checked after the table. The connection in h isn't touched by that.
  ZellConnectionHandle handle = h;
  ZellDeviceHandle opened = nullptr;
  // One byte larger than the structure, a size that is refused as well.
  ZellConnectionConfig config{sizeof config + 1, 0, nullptr, 0};
  ZellRecording recording = nullptr;
  ZellRecordingStatus status{};
  ZellVariant none{};
  int64_t time = 0;
  ZellDeviceInfo no_room{};
  no_room.size = sizeof no_room - 1;
  ZellDeviceInfo short_serial{};
  short_serial.size = sizeof short_serial;
  // "S1" needs three bytes with its final zero, so two are one too few.
  short_serial.serial_length = 2;
  char serial[2];
  short_serial.serial = serial;
  // One byte short of the 8 that are needed. The refused call writes the right size back, as
  // checked below.
  ZellConnectionInfo short_info{7, 0};
  const float nan = NAN;

  // The calls run while the table is being filled, from top to bottom, and the loop behind it only
  // compares. The line number tells which row failed. Two rows are easy to misread: a null array
  // is fine for asking the count, but not together with a count of 5, and a device reference whose
  // handle is no connection gives an unknown device.
  const struct {
    eZellResult result;
    eZellResult expected;
    int line;
  } cases[] = {
      {ZellCreateConnection(nullptr, nullptr), kInvalid, __LINE__},
      {ZellCreateConnection(&config, &handle), kInvalid, __LINE__},
      {ZellPollConnection(h, 0, nullptr), kInvalid, __LINE__},
      {ZellGetConnectionInfo(h, nullptr), kInvalid, __LINE__},
      {ZellGetConnectionInfo(h, &short_info), kTooSmall, __LINE__},
      {ZellGetVersion(nullptr, 0, nullptr), kInvalid, __LINE__},
      {ZellGetVersion(h, 4, &version), kInvalid, __LINE__},
      {ZellGetVersion(nullptr, eZellVersionPart_ClientProtocol, &version), kOk, __LINE__},
      {ZellSetConnectionMetadata(h, nullptr, 1), kInternal, __LINE__},
      {ZellGetDeviceList(h, nullptr, nullptr), kInvalid, __LINE__},
      {ZellGetDeviceList(h, nullptr, &(count = 5)), kInvalid, __LINE__},
      {ZellOpenDevice({h, 1}, nullptr), kInvalid, __LINE__},
      {ZellOpenDevice({&message, 1}, &opened), eZellResult_UnknownDevice, __LINE__},
      {ZellGetDeviceInfo(d, nullptr), kInvalid, __LINE__},
      {ZellGetDeviceInfo(d, &no_room), kTooSmall, __LINE__},
      {ZellGetDeviceInfo(d, &short_serial), kTooSmall, __LINE__},
      {ZellGetDeviceTransform(d, nullptr), kInvalid, __LINE__},
      {ZellGetDeviceTransform(nullptr, &number), kInvalid, __LINE__},
      {ZellGetDeviceCameraCount(d, nullptr), kInvalid, __LINE__},
      {ZellSetPrimaryDevice(h, nullptr, true), kInvalid, __LINE__},
      {ZellSubscribeEvents(h, nullptr), kInvalid, __LINE__},
      {ZellUnsubscribeEvents(h, nullptr), kInvalid, __LINE__},
      {ZellSetDeviceHints(h, d, nullptr), kInvalid, __LINE__},
      {ZellGetDeviceFrameRate(h, nullptr), kInvalid, __LINE__},
      {ZellGetDeviceTemperatures(h, nullptr, &temperature_count), kInvalid, __LINE__},
      {ZellTelemetryProfiling(h, nullptr), kInvalid, __LINE__},
      {ZellSetPolicyFlags(h, 1ull << 40, 1ull << 40), kInvalid, __LINE__},
      {ZellSetTrackingMode(h, eZellTrackingMode_Unknown), kInvalid, __LINE__},
      {ZellRequestConfigValue(h, nullptr, &count), kInvalid, __LINE__},
      {ZellSaveConfigValue(h, "k", &none, &count), kInvalid, __LINE__},
      {ZellSaveConfigValue(h, nullptr, &value, &count), kInvalid, __LINE__},
      {ZellGetFrameSize(h, 0, nullptr), kInvalid, __LINE__},
      {ZellInterpolateFrame(h, 0, nullptr, 0), kInvalid, __LINE__},
      {ZellInterpolateFrameFromTime(h, 0, 0, nullptr, 0), kInvalid, __LINE__},
      {ZellGetRawCalibration(h, nullptr), kInvalid, __LINE__},
      {ZellRecordingOpen(nullptr, "f", ZellRecordingMode_Read), kInvalid, __LINE__},
      {ZellRecordingOpen(&recording, nullptr, ZellRecordingMode_Read), kInvalid, __LINE__},
      {ZellRecordingOpen(&recording, "f", 3), kInvalid, __LINE__},
      {ZellRecordingClose(&recording), kOk, __LINE__},
      {ZellRecordingGetStatus(nullptr, &status), kInvalid, __LINE__},
      {ZellRecordingWrite(nullptr, &frame, nullptr), kInvalid, __LINE__},
      {ZellRecordingRead(nullptr, &frame, size), kInvalid, __LINE__},
      {ZellRecordingReadSize(nullptr, &size), kInvalid, __LINE__},
      {ZellReleaseServerStatus(nullptr), kInvalid, __LINE__},
      {ZellCreateClockRebaser(nullptr), kInvalid, __LINE__},
      {ZellUpdateRebase(nullptr, 0, 0), kInvalid, __LINE__},
      {ZellRebaseClock(nullptr, 0, &time), kInvalid, __LINE__},
  };
  for (const auto& test : cases) EXPECT_EQ(test.result, test.expected) << "line " << test.line;
  EXPECT_EQ(handle, nullptr);
  EXPECT_EQ(short_info.size, 8u);
  // Compares only the top four bits of the result and leaves the rest open.
  EXPECT_EQ(ZellGetServerStatus(0, nullptr) >> 28, 0xEu);
  // Unknown product ids give null and not a text, so a caller has to check before printing.
  EXPECT_EQ(ZellDevicePIDToString(0), nullptr);
  EXPECT_EQ(ZellDevicePIDToString(0xFFFFFFFF), nullptr);
  EXPECT_STREQ(ZellDevicePIDToString(0x1002), "VRO350");
  EXPECT_EQ(ZellTelemetryGetNow(), 0u);

  // The checks below need an open connection: without one these functions answer that there is
  // none before they say anything about the arguments.
  ScriptedServer server;
  Application connected(server);
  connected.wait_for(eZellEventType_Connection);
  // Just outside of 0 to 1 on both sides, and NaN. Every comparison with NaN is false, so a check
  // that only looks for values below 0 or above 1 would let it pass.
  for (const float share : {1.01f, -0.01f, nan}) {
    EXPECT_EQ(ZellSetClassifierThresholds(connected.connection, 0.5f, share), kInvalid);
  }
  EXPECT_EQ(ZellSetPause(connected.connection, true), kInvalid) << "the policies don't allow it";
  // The record is there but one of its strings is null. That counts as an internal error, where a
  // null record is an invalid argument.
  telemetry.member_7 = nullptr;
  EXPECT_EQ(ZellTelemetryProfiling(connected.connection, &telemetry), kInternal);
  // The type says string and the pointer is null, so the value passes as a known type and fails
  // only when its text is needed.
  value = {eZellValueType_String, {.string = nullptr}};
  EXPECT_EQ(ZellSaveConfigValue(connected.connection, "k", &value, nullptr), kInternal);
}

TEST_F(Exports, SayHowMuchRoomTheyNeed) {
  ScriptedServer server;
  // Both devices are added before the client connects, so they are there when it first asks for
  // the list.
  server.add_device("S1");
  server.add_device("S2");
  Application application(server);
  const ZellConnectionHandle h = application.connection;
  // Waits for the first device event only. The list is complete by then, as the count of 2 shows.
  application.wait_for(eZellEventType_Device);

  EXPECT_EQ(ZellGetDeviceList(h, nullptr, &count), kOk);
  EXPECT_EQ(count, 2u);
  // Room for one of two devices: the call refuses and sets the count to 2, which is what the next
  // call passes on unchanged.
  EXPECT_EQ(ZellGetDeviceList(h, references, &(count = 1)), kTooSmall);
  EXPECT_EQ(count, 2u);
  EXPECT_EQ(ZellGetDeviceList(h, references, &count), kOk);
  EXPECT_EQ(references[1].id, 2u);

  ZellHand hand{};
  // A frame with one hand, so that its size is more than that of the event alone.
  const ZellTrackingEvent sent{nullptr, 1, 5'000, 1, 1, &hand, 90};
  Message::Message message = ScriptedServer::event(ScriptedServer::Event::Frame);
  message.set_device_serial("S1");
  TrackingEvent_ToPB(*message.mutable_event()->mutable_frame(), sent, 90);
  server.send(message);
  // Uses the time that the client reports, not the 5'000 that was sent, because the client may
  // move server times to its own clock.
  const int64_t time = application.wait_for<ZellTrackingEvent>(eZellEventType_Tracking)->timestamp;
  EXPECT_EQ(ZellGetFrameSize(h, time, &size), kOk);
  EXPECT_EQ(size, sizeof sent + sizeof hand);
  // One byte less than needed has to be refused before anything is written, for the frame of the
  // fixture has no room for the hand.
  EXPECT_EQ(ZellInterpolateFrame(h, time, &frame, size - 1), kTooSmall);
}

}  // namespace
}  // namespace zell
