// Every control request as its peer sees it: what it answers, and what it does to the layers.
#include <gtest/gtest.h>

#include "foundation/metrics/StatsCounter.h"
#include "server/handlers/RequestHandlers.h"
#include "tests/FreePort.h"
#include "tests/WebsocketPeer.h"
#include "tests/server/handlers/Layers.h"

namespace zell {
namespace {

// Runs a real host on a local port and talks to it through a websocket, with stub layers behind
// the handlers. Every test gets a new fixture, so recording settings or a pause left by one test
// do not reach the next. Within a test the exchanges share one connection and one set of layers.
class Requests : public testing::Test {
 protected:
  // The order matters: handlers are registered before the host starts, so no request can find them
  // absent, and the peer connects once the host has been started.
  Requests() {
    RegisterRequestHandlers(host, {clients, core, devices, nullptr, settings});
    host.Start("127.0.0.1", std::to_string(port));
    peer.emplace(port);
  }

  // Payloads are written as the server writes them. An answer is a payload or "error: TEXT"; "threw: TEXT" stands for
  // the error of an exception. No answer: the request comes back.
  struct Exchange {
    // The pointers are not copied, so the texts must live until expect() returns.
    const char* type;
    const char* payload;
    std::string answer = "";
    const char* calls = "";
  };
  // Builds the request and the full expected reply from one row. For GetGain with
  // {"device_id":"2"} it sends {"payload":{"device_id":"2"},"type":"GetGain"} and expects
  // {"payload":{"device_id":2,"gain":2.500000},"status":0,"type":"GetGain"}.
  void expect(const Exchange& exchange) {
    // An empty text leaves the key out of the request altogether. That differs from "{}": several
    // handlers throw when there is no payload but fill in defaults for an empty object.
    const std::string payload = *exchange.payload ? fmt::format(R"("payload":{},)", exchange.payload) : "";
    // Starts from the echo of the request. An error keeps that echo next to its text, while a
    // successful answer replaces it.
    std::string expected = payload, error;
    if (exchange.answer.starts_with("error: ")) {
      // Both prefixes, "error: " and "threw: ", are seven characters long.
      error = exchange.answer.substr(7);
    } else if (exchange.answer.starts_with("threw: ")) {
      error = "Exception occurred during message handling: " + exchange.answer.substr(7);
    } else if (!exchange.answer.empty()) {
      expected = fmt::format(R"("payload":{},)", exchange.answer);
    }
    // ToString() adds the quotation marks and escapes those inside the message, as in Expected
    // "scale_factor" field. The error goes in front because the reply has its keys in alphabetical
    // order.
    if (!error.empty()) expected = fmt::format(R"("error":{},)", JsonValue(error).ToString()) + expected;
    // The whole text is compared, so key order and number format count as well. An echoed number
    // must therefore be written with six decimals in the row, as in 2.900000.
    EXPECT_EQ(peer->ask(fmt::format(R"({{{}"type":"{}"}})", payload, exchange.type)),
              fmt::format(R"({{{}"status":{},"type":"{}"}})", expected, error.empty() ? 0 : 1, exchange.type))
        << exchange.payload;
    // Checked after the reply, when the handler has made its calls. A row without calls also
    // asserts that no noted method was reached, and taking the text keeps it out of the next row.
    EXPECT_EQ(calls.take(), exchange.calls) << exchange.type << exchange.payload;
  }

  // Members are destroyed in reverse order: the peer goes first, then the host, and then the
  // settings and layers that the handlers were given. Calls stands first because two of the layers
  // refer to it.
  Calls calls;
  ClientsWithADevice clients{calls};
  CoreWithADevice core{calls};
  DevicesWithOne devices;
  Config settings{""};
  const uint16_t port = test_support::free_port();
  BroadcastServerHost host;
  // Optional because it can connect only after the host has started, which happens in the
  // constructor body.
  std::optional<test_support::OpenWebsocketPeer> peer;
};

// Ids are read leniently here. "2x" counts as 2 and "07" as 7, but "0x1" finds no device.
// GetDeviceInfo quotes the id as it was sent, while GetCameraOrientation prints the number it
// read. An id with too many digits gets an error of its own.
TEST_F(Requests, AboutSettings) {
  // Conversions differ between handlers, and the rows record how. SetImageMask cuts 100.9 to 100,
  // reads "0.5" as a number and takes missing edges as 0. SetFrameSubtraction takes "no" as true
  // and "0" as false. SetPause refuses the number 1, whereas SetAllowImages accepts the text
  // "false".
  const Exchange exchanges[] = {
      {"GetServerInfo", "1", R"({"server_version":"v6.2.0-c98d293a"})"},
      {"GetDevices", "",
       R"([{"clients":3,"device_firmware":"1.2","device_id":2,"serial_number":"A\/\"1\"","streaming":true,"type":"Type"}])"},
      {"GetDeviceInfo", R"({"device_id":"2x"})",
       R"({"device_firmware":"1.2","device_hardware":"Type","device_id":2,"device_serial":"A1","device_transform":[)"
       R"(1.000000,0.000000,0.000000,0.000000,0.000000,1.000000,0.000000,0.000000,0.000000,0.000000,1.000000,0.000000,)"
       R"(0.000000,0.000000,0.000000,1.000000],"device_transform_configurable":true,)"
       R"("device_transform_is_available":true,"device_transform_is_set":false,"device_usb_speed":3})"},
      {"GetDeviceInfo", R"({"device_id":"0x1"})", "error: No active device at ID: 0x1"},
      {"GetDeviceInfo", "[]", "error: Could not convert None to numeric value."},
      {"GetDeviceInfo", "", "threw: Requested payload for 'GetDeviceInfo' but payload was not set"},
      {"GetCameraOrientation", R"({"device_id":"2","x":1})",
       R"({"camera_orientation":"fixed-inverted","device_id":"2","x":1})"},
      {"GetCameraOrientation", R"({"device_id":"07"})", "error: No active device at ID: 7"},
      {"GetCameraOrientation", R"({"device_id":"123456789012345678901234567890"})",
       "error: Could not convert 123456789012345678901234567890 to numeric value, request ID is too high."},
      {"SetCameraOrientation", R"({"camera_orientation":"inverted","device_id":2})", "",
       "orientation 2 fixed-inverted"},
      {"SetCameraOrientation", R"({"camera_orientation":"automatic","device_id":2})",
       "error: Failed to set device orientation", "orientation 2 automatic"},
      {"SetCameraOrientation", R"({"camera_orientation":"sideways"})",
       "error: Failed to deserialise Could not create Camera Orientation from: sideways into a CameraOrientation "
       "enumeration:"},
      {"SetCameraOrientation", "{}", "error: No orientation specified"},
      {"GetImageMask", R"({"device_id":2})",
       R"({"device_id":2,"grey_level":100,"left":0.000000,"lower":0.500000,"right":1.000000,"upper":0.250000})"},
      {"GetImageMask", "{}",
       R"({"device_id":-1,"grey_level":0,"left":0.000000,"lower":0.000000,"right":0.000000,"upper":0.000000})"},
      {"SetImageMask", R"({"device_id":9,"grey_level":100.900000,"lower":"0.5","upper":7})", "",
       "mask 9: 0.5 7 0 0 100"},
      {"SetImageMask", R"({"lower":1})", "error: device_id was not found"},
      {"GetAllowImages", "", "true"},
      {"SetAllowImages", "true", ""},
      {"SetAllowImages", "\"false\"", "", "allow images false"},
      {"GetPause", "{}", "false"},
      {"SetPause", "true", "", "paused true"},
      {"SetPause", "1", "error: Could not convert 1 to boolean value."},
      {"SetPause", "", "threw: Requested payload for 'SetPause' but payload was not set"},
      {"GetHandScaleFactor", "", R"({"scale_factor":1.000000})"},
      {"SetHandScaleFactor", R"({"scale_factor":"1.5"})", "", "scale 1.5"},
      {"SetHandScaleFactor", "1.500000", R"(error: Expected "scale_factor" field.)"},
      {"GetFrameSubtraction", "",
       "error: Could not get Frame Subtration setting - may not exist in hand_tracker_config file"},
      {"SetFrameSubtraction", R"({"frame_subtraction":"no"})", "", "subtraction true"},
      {"SetFrameSubtraction", R"({"frame_subtraction":"0"})", "", "subtraction false"},
      {"GetISPEnabled", "", "false"},
      {"SetISPEnabled", R"({"isp_enabled":true})", "", "isp true"},
      {"SetISPEnabled", "{}", R"(error: Expected "isp_enabled" field.)"},
      {"GetAnalyticsEnabled", "1", "error: analytics is no longer supported"},
      {"SetAnalyticsEnabled", "", "error: analytics is no longer supported"},
      {"GetAnalyticsUUID", "", "error: analytics is no longer supported"},
      {"getpause", "", "error: Unexpected request"},
  };
  // The order of the rows counts, since setters change what later rows meet. Images are already
  // allowed when SetAllowImages sends true, and that row expects no call; the following "false"
  // does reach the layer.
  for (const Exchange& exchange : exchanges) expect(exchange);
}

// A missing device_id becomes 0, so the setter still calls the core and it is the core that
// refuses: SetGain with 7 leaves "gain 0 0". SetFPS with "abc" is turned down earlier and leaves
// no call. An exposure of 1 makes the stub throw, and that answer carries the handler's own text
// instead of the general exception prefix.
TEST_F(Requests, AboutTheCamera) {
  // Sixteen numbers column by column: a scale of 0.001 and a move of 0, 0.5 and 0.1. The stub
  // notes row 1 of the last column, which is the 0.5.
  const std::string transform = "0.001,0,0,0,0,0.001,0,0,0,0,0.001,0,0,0.5,0.1,1";
  // Some rows fix the order of checks. A transform_origin of 2 is refused although the sixteen
  // elements are missing too, so the origin is checked first. GetCalibration without a device
  // complains about the calibration and not about the format "JSON", so the device is looked up
  // first. An exposure of -1 reaches the core as 9223372036854775807, the largest int64_t.
  const Exchange exchanges[] = {
      {"GetGain", R"({"device_id":"2"})", R"({"device_id":2,"gain":2.500000})"},
      {"GetGain", "{}", "error: Could not get gain."},
      {"GetGain", "", "threw: Requested payload for 'GetGain' but payload was not set"},
      {"SetGain", R"({"device_id":2.900000,"gain":"1.5"})", "", "gain 2 1.5"},
      {"SetGain", "7", "error: Failed to set gain", "gain 0 0"},
      {"GetExposure", R"({"device_id":2})", R"({"device_id":2,"exposure":8000})"},
      {"GetExposure", "{}", "error: Could not get exposure."},
      {"SetExposure", R"({"device_id":2,"exposure":5,"force":"no"})", "", "exposure 2 5 true"},
      {"SetExposure", R"({"device_id":2,"exposure":-1})", "", "exposure 2 9223372036854775807 false"},
      {"SetExposure", R"({"exposure":5})", "error: Failed to set exposure", "exposure 0 5 false"},
      {"SetExposure", R"({"device_id":2,"exposure":1})", "error: Failed to set exposure: too short",
       "exposure 2 1 false"},
      {"GetPulseWidth", R"({"device_id":2})", "100"},
      {"GetPulseWidth", "{}",
       "error: Could not get LED pulse width - may have failed / may not be available for this device."},
      {"SetPulseWidth", R"({"device_id":2,"width":9})", "", "pulse 2 9"},
      {"SetPulseWidth", "{}",
       "error: Could not set LED pulse width - may have failed / may not be available for this device.", "pulse 0 0"},
      {"GetFPS", R"({"device_id":2})", R"({"device_id":2,"fps":90.500000})"},
      {"GetFPS", "{}", "error: Could not get FPS - may have failed / may not be available for this device."},
      {"SetFPS", R"({"device_id":2,"fps":60})", "", "fps 2 60"},
      {"SetFPS", R"({"fps":60})", "error: Could not set FPS - may have failed / may not be available for this device.",
       "fps 0 60"},
      {"SetFPS", R"({"device_id":2,"fps":"abc"})",
       "error: Could not set FPS - value requested may be zero / value requested may not be a number"},
      {"SetImmersed", R"({"device_id":2})", "", "immersed 2 true"},
      {"SetImmersed", R"({"is_immersed":false})", "error: Immersed / Passthrough switch not supported for this device",
       "immersed 0 false"},
      {"SetDeviceTransform", "{}", "threw: Supplied transform did not contain 16 elements"},
      {"SetDeviceTransform", R"({"device_transform":{}})", "threw: std::exception"},
      {"SetDeviceTransform", R"({"transform_origin":2})",
       "error: Falied to set device transform: tracking origin out of range"},
      {"UnsetDeviceTransform", R"({"device_id":2})", "", "no transform 2"},
      {"UnsetDeviceTransform", "{}", "error: Failed to unset device transform", "no transform 0"},
      {"GetMountCorrection", "", R"({"enabled":true,"tilt":5.000000})"},
      {"GetTiltHMDMountCorrection", "", R"({"tilt_correction":true})"},
      {"SetMountCorrection", R"({"enabled":false,"tilt":3})", "", R"(mount {"enabled":false,"tilt":3.000000})"},
      {"SetMountCorrection", R"({"enabled":true,"offset":1})", "threw: std::exception"},
      {"SetTiltHMDMountCorrection", R"({"tilt_correction":false})", "", R"(mount {"enabled":false})"},
      {"SetTiltHMDMountCorrection", "true", "", R"(mount {"enabled":true})"},
      {"GetCalibration", R"({"device_id":"2"})",
       R"({"data":[1.500000,0.000000,-2.000000,1.0000000116860974e-07,null],"device_id":2,"format":"tensor",)"
       R"("type":"fi\"sh"})"},
      {"GetCalibration", R"({"device_id":2,"format":"JSON"})", "error: Invalid 'format' parameter"},
      {"GetCalibration", R"({"format":"JSON"})", "error: Failed to get device calibration"},
      {"RebootDevice", R"({"device_id":2})", R"({"device_id":2})"},
  };
  for (const Exchange& exchange : exchanges) expect(exchange);
  const std::string with_transform =
      R"({"device_id":2,"device_transform":[)" + transform + R"(],"transform_origin":1})";
  // Only the status is searched for. The numbers are sent in a shorter form than the six decimals
  // used in replies, so comparing the whole echo as expect() does would not fit.
  EXPECT_NE(peer->ask(R"({"type":"SetDeviceTransform","payload":)" + with_transform + "}").find(R"("status":0)"),
            std::string::npos);
  EXPECT_EQ(calls.take(), "transform 2 0.5 1");
}

// Covers models, hints, exposure by mode and ground truth. GetModelInfo for an unknown device
// gives an empty list and succeeds, while GetCandidateModelsInfo turns the exception of the core
// into an error.
TEST_F(Requests, AboutModelsAndTracking) {
  // Each J marks a place for a joint's coordinates, filled in after the table has run.
  const std::string finger = R"({"carp":J,"dip":J,"meta":J,"pip":J,"tip":J})";
  // In the first row the numeric model_name 7 reaches the core as text, and the missing correction
  // of "a" is noted as -1, giving "multi 2; a -1; 7 1". SetAutoExposureEnabled without a mode is
  // applied to Desktop, Screentop and Hmd in turn; with the unknown mode "desk" it changes nothing
  // and still succeeds. SetGroundTruth lowers the case of the chirality and checks it before the
  // fingers.
  const Exchange exchanges[] = {
      {"StartMultiModelMode",
       R"({"device_id":2,"models":[{"model_name":"a"},{"bone_length_correction":1,"model_name":7}]})",
       R"({"device_id":2,"models":[{"model_name":"a","serial_number":"a"},{"bone_length_correction":1,"model_name":7,)"
       R"("serial_number":"7|bone_length_correction"}]})",
       "multi 2; a -1; 7 1"},
      {"StartMultiModelMode", "{}", "threw: More than one model required for multi-model mode", "multi 0"},
      {"StartMultiModelMode", R"({"models":1})", "threw: std::exception"},
      {"StartMultiModelMode", R"({"models":[1]})", "threw: Value is not a hash"},
      {"StartMultiModelMode", R"({"models":[{}]})", "threw: Key: 'model_name' not present"},
      {"StopMultiModelMode", "", "threw: Multi-model model is not active"},
      {"GetCandidateModelsInfo", R"({"device_id":2,"tracking_mode":"Desktop"})",
       R"({"candidate_models":[],"device_id":2})", "candidates 2 Desktop"},
      {"GetCandidateModelsInfo", "{}", "error: No such device: 0", "candidates 0 Any"},
      {"SetModel", R"({"device_id":2,"model_name":"x.zdat"})", "", "model 2 x.zdat"},
      {"SetModel", R"({"device_id":1,"model_name":"x"})", "error: Failed to set model x.", "model 1 x"},
      {"SetModel", R"({"device_id":2})", "error: Exception caught: Model name is empty", "model 2 "},
      {"SetModel", "{}", R"(error: Expected "device_id" field.)"},
      {"GetModelInfo", R"({"device_id":2})",
       R"({"active_models":[{"archive_name":"hands-12.zdat","model_id":12,"model_name":"small","tags":["384x384",)"
       R"("camera_count:2","cpu","calibration:fisheye","model_id:12","model_name:small"]}],"device_id":2})"},
      {"GetModelInfo", "{}", R"({"active_models":[],"device_id":0})"},
      {"GetHints", R"({"device_id":2})", R"({"active_hints":["a"],"device_id":2,"requested_hints":["b","a"]})"},
      {"GetHints", "{}", "error: Could not get hints - device ID does not exist"},

      {"SetAutoExposureEnabled", "true", "", "exposure Desktop true; exposure Screentop true; exposure Hmd true"},
      {"SetAutoExposureEnabled", R"({"value":false})", "",
       "exposure Desktop false; exposure Screentop false; exposure Hmd false"},
      {"SetAutoExposureEnabled", R"({"tracking_mode":"HMD","value":0})", "", "exposure Hmd false"},
      {"SetAutoExposureEnabled", R"({"tracking_mode":"desk","value":true})"},
      {"GetAutoExposureEnabled", "", "false"},
      {"GetAutoExposureEnabled", R"({"tracking_mode":"screentop","value":7,"x":1})",
       R"({"tracking_mode":"screentop","value":true,"x":1})"},
      {"GetAutoExposureEnabled", "[7]"},
      {"SetModelEvaluationPaused", "true", "", "evaluation paused true"},
      {"SetModelEvaluationPaused", "1", "error: payload is not a boolean."},
      {"SetModelEvaluationPaused", "", "error: payload is not a boolean."},
      {"SetGroundTruth", R"({"chirality":"Up"})",
       "error: Invalid parameter: Chirality: 'up', valid inputs are 'left' or 'right'"},
      {"SetGroundTruth", R"("{")", "error: Invalid parameter: Chirality: 'none', valid inputs are 'left' or 'right'"},
      {"SetGroundTruth", R"({"chirality":"LEFT"})", "error: Invalid parameters: Missing or malformed thumb"},
      {"SetGroundTruth", R"({"chirality":"left","thumb":{"meta":{"x":1,"y":"2.5"}}})",
       "error: Invalid parameters: Missing or malformed thumb meta"},

      {"GetConfidenceValues", "", "error: Not implemented in production builds."},
      {"SetClassifierThresholds", "1", "error: Not implemented in production builds."},
      {"AddFakeDevice", "", "threw: Fake devices not enabled, playback is unavailable"},
  };
  for (const Exchange& exchange : exchanges) expect(exchange);

  std::string joint = R"({"x":1,"y":2,"z":3})", whole = finger;
  // Ends because the inserted joint contains no J itself; with one in it the loop would go on
  // finding new places.
  for (size_t at; (at = whole.find('J')) != std::string::npos;) whole.replace(at, 1, joint);
  // The thumb has four joints and no "carp", so it is written out from single joints while the
  // other fingers use the five-joint text. The formatted string is a temporary, but it lives until
  // the end of this statement and so outlasts the call that reads its pointer.
  expect({"SetGroundTruth", fmt::format(R"({{"chirality":"right","index":{0},"middle":{0},"pinky":{0},"ring":{0},)"
                                        R"("thumb":{{"dip":{1},"meta":{1},"pip":{1},"tip":{1}}}}})",
                                        whole, joint)
                                .c_str()});
}

// The counters belong to one instance for the whole process, not to the fixture, so values set
// here remain for tests that run later.
TEST_F(Requests, AboutCounters) {
  const auto set = [](const char* name, uint64_t value) { StatsCounter::instance().counter(name) = value; };
  // Must come before the counters are set: it shows that unset totals read as 0 and that the list
  // of stages is empty.
  expect({"GetEvaluatorDurationStages", "", "[0,[],0]"});
  set("tracking::frame_id", 1);
  set("tracking::processed_frame", 2);
  set("tracking::dropped_frame", 3);
  set("tracking::latency", 4);
  set("tracking::framerate", 5);
  set("evaluator::duration", 6);
  set("evaluator::duration::setup", 7);
  set("evaluator::duration::stages::0", 8);
  set("evaluator::duration::stages::1", 9);
  set("evaluator::duration::cleanup", 10);
  // The values are all different, so a mixed-up counter would show. The stages answer puts setup 7
  // first, then the numbered stages 8 and 9, then cleanup 10; the total of 6 is a counter of its
  // own and not their sum. Timestamp and input latency were not set and read as 0.
  const Exchange exchanges[] = {
      {"GetFrameMetrics", R"({"device_id":1})",
       R"({"evaluator_duration":6,"tracking_dropped_frame":3,"tracking_frame_id":1,"tracking_frame_timestamp":0,)"
       R"("tracking_framerate":5,"tracking_input_latency":0,"tracking_latency":4,"tracking_processed_frame":2})"},
      {"GetFramesProcessed", "", "2"},
      {"GetFramesDropped", "", "3"},
      {"GetTrackingLatency", "", "4"},
      {"GetInputLatency", "", "0"},
      {"GetFrameTimestamp", "", "0"},
      {"GetTrackingFramerate", "", "5"},
      {"GetEvaluatorDuration", "", "6"},
      {"GetEvaluatorDurationStages", "", "[7,[8,9],10]"},
  };
  for (const Exchange& exchange : exchanges) expect(exchange);
}

// The rows tell one story and must stay in order. SetRecordingSettings keeps its payload, so the
// StartRecording after it, sent with none, tries device 7 and fails in the core. Kept settings
// also matter when a start brings its own payload: after "text" has been stored, such a start
// fails with "Value is not a hash".
TEST_F(Requests, ToRecord) {
  const char* no_format = "error: A format (bin|bin2) must be specified";
  const char* no_settings = R"({"device_id":7,"format":"bin2","num_frames":100,"pause_tracking":true})";
  // Without a device_id the default device is used, hence "record 2" in the first start that
  // succeeds. The stop returns two recordings; the top level repeats the first, 7 frames in a.bin,
  // and the list holds both.
  const Exchange exchanges[] = {
      {"IsRecording", "{}", R"({"recording":true})"},
      {"IsRecording", "[]"},
      {"StartRecording", "", no_format},
      {"StartRecording", "1", "threw: std::exception"},
      {"StartRecording",
       R"({"calibration_filepath":"c","format":"bin","num_frames":"250","pause_tracking":"false","recording_filename":"r"})",
       "", "record 2 bin r c 250 false false"},
      {"StartRecording", R"({"device_id":5,"format":"bin"})", "threw: Could not find tracking runner with id: 5"},
      {"SetRecordingSettings", no_settings},
      {"StartRecording", "", "threw: Could not find tracking runner with id: 7"},
      {"StartRecording", R"({"device_id":"2","format":"bin"})", "", "record 2 bin - - 100 false true"},
      {"StopRecording", "", "threw: Requested payload for 'StopRecording' but payload was not set"},
      {"StopRecording", R"({"device_id":"2"})",
       R"({"device_id":"2","num_recorded_frames":7,"recording_path":"\/r\/a.bin","recordings":[{"num_recorded_frames":7,)"
       R"("recording_path":"\/r\/a.bin"},{"num_recorded_frames":8,"recording_path":"\/r\/b.bin"}]})",
       "stop 2"},
      {"SetRecordingSettings", "\"text\""},
      {"StartRecording", R"({"format":"bin"})", "threw: Value is not a hash"},
      {"StartRecording", "", no_format},
  };
  for (const Exchange& exchange : exchanges) expect(exchange);

  core.records = false;
  // The core is still asked to stop, so "stop 2" is noted, but its empty list becomes an error.
  expect({"StopRecording", "{}",
          "error: No recordings were made - please ensure you have at least one client streaming from the device you "
          "wish to record",
          "stop 2"});
  // From here there is no default device. The requests are refused before their payload is looked
  // at: StopRecording without one threw above and now gets the same error as the others.
  core.plugged = false;
  for (const char* type : {"IsRecording", "SetRecordingSettings", "StartRecording", "StopRecording"})
    expect({type, "", "error: No devices available to record with"});
}

// Sends the older text commands, a name followed by an argument, in place of JSON requests. The
// replies are bare text or JSON without the usual envelope, so expect() cannot be used and the
// texts are compared directly.
TEST_F(Requests, AsPlainText) {
  const std::string no_pulse =
      "Could not set LED pulse width - may have failed / may not be available for this device.";
  // Differs from the prefix for JSON requests by "v2". What follows it, such as "stoul", is the
  // exception text of the standard library, which can vary from one library to another.
  const std::string threw = "Exception occurred during v2 message handling: ";
  struct Command {
    // Owned strings, unlike the pointers in Exchange, because some replies are put together from
    // the prefix and a function name.
    std::string text, reply;
    const char* calls = "";
  };
  // A plain number in a setter goes to the default device, so "SetGain=1.5" notes "gain 2 1.5". An
  // object names its own device, and unreadable JSON acts like an empty one: "SetGain:{oops" ends
  // as "gain 0 0". "GetGainPlease" still counts as GetGain. A bad number for SetExposure is
  // reported by the command itself, one for SetPulseWidth through the general prefix.
  const Command with_a_device[] = {
      {"GetVersion", "Version=3.0.0"},
      {"GetDevices:\"",
       R"({"status":0,"value":[{"id":2,"type":"Type","clients":3,"streaming":true,"serial_number":"A/\"1\"", )"
       R"("device_firmware":"1.2"}],"request":"GetDevices:\""})"},
      {"GetImageMask: 2x",
       R"({"device_id":2,"grey_level":100,"left":0.000000,"lower":0.500000,"right":1.000000,"upper":0.250000})"},
      {"GetImageMask:x", threw + "stoul"},
      {R"(SetImageMask:{"upper":0.5, "device_id":2})", R"({"device_id":2,"upper":0.500000})", "mask 2: 0 0.5 0 0 0"},
      {"SetImageMask:{", "device_id was not found"},
      {"GetCalibration 7", R"({"type":"fi\"sh","data":[1.500000,0.000000,-2.000000,0.000000,null]})"},
      {"GetGain: 2", "Gain=2.5"},
      {"GetGain:3", "Could not get gain."},
      {"GetGain:", threw + "stoul"},
      {"GetGainPlease", "Gain=2.5"},
      {R"(SetGain:{"device_id":2,"gain":2.5})", "Gain set to 2.5", "gain 2 2.5"},
      {"SetGain:{oops", "Failed to set gain", "gain 0 0"},
      {"SetGain=1.5", "Gain set to 1.5", "gain 2 1.5"},
      {"SetGain", threw + "stod"},
      {"GetExposure:2", "Exposure=8000"},
      {"GetExposure", "Exposure=8000"},
      {R"(SetExposure:{"exposure":5})", "Failed to set exposure.", "exposure 0 5 false"},
      {"SetExposure:8000", "Exposure set to 8000 ns", "exposure 2 8000 false"},
      {"SetExposure 1", "Failed to set exposure: too short", "exposure 2 1 false"},
      {"SetExposure:abc", "Failed to set exposure: stoull"},
      {R"(SetPulseWidth:{"device_id":2,"width":7})", "LED Pulse width set to 7 ns", "pulse 2 7"},
      {"SetPulseWidth:9", "LED Pulse width set to 9 ns", "pulse 2 9"},
      {"SetPulseWidth:abc", threw + "stoull"},
      {"GetPulseWidth:2", "LedPulseWidth=100"},
      {"GetPulseWidth:3", "Could not get LED pulse width - - may have failed / may not be available for this device."},
      {"GetPulseWidth", "LedPulseWidth=100"},
  };
  for (const auto& [text, reply, expected_calls] : with_a_device) {
    EXPECT_EQ(peer->ask(text), reply) << text;
    EXPECT_EQ(calls.take(), expected_calls) << text;
  }
  // Names are case-sensitive, and SetPulseWidth does not take a space before its number although
  // SetExposure does. Only a part of the reply is looked for here.
  for (const std::string text : {"getgain", "SetPulseWidth 100", R"(SetExposure:{"exposure":5} SetExposure:{)"})
    EXPECT_NE(peer->ask(text).find("Failed to parse request"), std::string::npos) << text;

  // With no default device the commands fail before their argument is read: "SetExposure:abc" no
  // longer mentions stoull, and a bare "SetGain" no longer reports stod.
  core.plugged = false;
  const Command without_one[] = {
      {"GetGain", "Could not get gain."},        {"SetGain", "Failed to set gain"},
      {"GetExposure", "Could not get exposure"}, {"SetExposure:abc", "Failed to set exposure"},
      {"SetPulseWidth:abc", no_pulse},           {"GetPulseWidth", "Failed to get Pulse Width."},
      {"GetCalibration", "No devices available"}};
  for (const Command& command : without_one) EXPECT_EQ(peer->ask(command.text), command.reply) << command.text;
}

}  // namespace
}  // namespace zell
