"""Every request that the control channel knows, sent to a server with one replayed camera."""

import json
import re
import signal
import time
import unittest

from websocket import Websocket
from zelld import PROGRAM, Zelld

SERIAL = "FAKE-DEVICE-SERIAL-NUMBER-1"
MODEL = ('{"archive_name":"sample_hands.zdat","model_id":-1,"model_name":"sample","tags":["384x384","camera_count:2","cpu",'
         '"calibration:zell","model_id:-1","model_name:sample"]}')
DEVICE = '{"device_id":1}'
UNCHANGED = None  # the reply repeats the payload
MEASURED = "MEASURED"  # numbers that change with every frame

# Type, payload, and what the reply carries: another payload, or an error.
EXCHANGES = [
    ("GetVersion", "", '"3.0.0"'),
    ("GetServerInfo", "", '{"server_version":"v6.2.0-c98d293a"}'),
    ("GetImageScaleFactor", "", "1.000000"),
    ("SetImageScalingEnabled", "true", UNCHANGED),
    ("GetDevices", "", '[{"clients":0,"device_firmware":"UNKNOWN","device_id":1,"serial_number":"%s","streaming":false,'
                       '"type":"FakeCaptureDevice"}]' % SERIAL),
    ("GetDeviceInfo", DEVICE,
     '{"device_firmware":"UNKNOWN","device_hardware":"FakeCaptureDevice","device_id":1,"device_serial":"%s",'
     '"device_transform":[1.000000,0.000000,0.000000,0.000000,0.000000,1.000000,0.000000,0.000000,0.000000,0.000000,'
     '1.000000,0.000000,0.000000,0.000000,0.000000,1.000000],"device_transform_configurable":false,'
     '"device_transform_is_available":false,"device_transform_is_set":false,"device_usb_speed":0}' % SERIAL),
    ("GetCameraOrientation", DEVICE, '{"camera_orientation":"fixed-normal","device_id":1}'),
    ("SetCameraOrientation", '{"camera_orientation":"inverted","device_id":1}', UNCHANGED),
    ("SetImageMask", '{"device_id":1,"grey_level":7,"lower":0.500000}', UNCHANGED),
    ("GetImageMask", DEVICE,
     '{"device_id":1,"grey_level":7,"left":0.000000,"lower":0.500000,"right":0.000000,"upper":0.000000}'),
    ("SetAllowImages", "false", UNCHANGED),
    ("GetAllowImages", "", "false"),
    ("SetPause", "true", UNCHANGED),
    ("GetPause", "", "true"),
    ("SetHandScaleFactor", '{"scale_factor":1.500000}', UNCHANGED),
    ("GetHandScaleFactor", "", '{"scale_factor":1.500000}'),
    ("GetFrameSubtraction", "",
     "error: Could not get Frame Subtration setting - may not exist in hand_tracker_config file"),
    ("SetFrameSubtraction", '{"frame_subtraction":true}', UNCHANGED),
    ("GetFrameSubtraction", "", '{"frame_subtraction":true}'),
    ("SetISPEnabled", '{"isp_enabled":false}', UNCHANGED),
    ("GetISPEnabled", "", "false"),
    ("GetAnalyticsEnabled", "", "error: analytics is no longer supported"),
    ("SetAnalyticsEnabled", "", "error: analytics is no longer supported"),
    ("GetAnalyticsUUID", "", "error: analytics is no longer supported"),
    ("GetCalibration", '{"device_id":1,"format":"xml"}', "error: Invalid 'format' parameter"),
    ("GetConfidenceValues", "", "error: Not implemented in production builds."),
    ("SetClassifierThresholds", "", "error: Not implemented in production builds."),
    ("GetGain", DEVICE, '{"device_id":1,"gain":0.000000}'),
    ("SetGain", '{"device_id":1,"gain":2}', UNCHANGED),
    ("GetExposure", DEVICE, '{"device_id":1,"exposure":0}'),
    ("SetExposure", '{"device_id":1,"exposure":5000}', UNCHANGED),
    ("GetPulseWidth", DEVICE, "0"),
    ("SetPulseWidth", '{"device_id":1,"width":5}', UNCHANGED),
    ("GetFPS", DEVICE, '{"device_id":1,"fps":90.000000}'),
    ("SetFPS", '{"device_id":1,"fps":90}', UNCHANGED),
    ("SetImmersed", DEVICE, "error: Immersed / Passthrough switch not supported for this device"),
    ("SetDeviceTransform", '{"device_id":1,"device_transform":[0.001000,0,0,0,0,0.001000,0,0,0,0,0.001000,0,0,0,0,1]}',
     "threw: Cannot set device tranform for this type of device."),
    ("UnsetDeviceTransform", DEVICE, "threw: Cannot unset device tranform for this type of device."),
    ("SetMountCorrection", '{"enabled":true,"tilt":5}', UNCHANGED),
    ("GetMountCorrection", "", '{"enabled":true,"tilt":5.000000}'),
    ("SetTiltHMDMountCorrection", '{"tilt_correction":false}', UNCHANGED),
    ("GetTiltHMDMountCorrection", "", '{"tilt_correction":false}'),
    ("SetAutoExposureEnabled", '{"tracking_mode":"desktop","value":true}', UNCHANGED),
    ("GetAutoExposureEnabled", '{"tracking_mode":"desktop"}', '{"tracking_mode":"desktop","value":true}'),
    ("SetModelEvaluationPaused", "false", UNCHANGED),
    ("SetGroundTruth", '{"chirality":"left"}', "error: Invalid parameters: Missing or malformed thumb"),
    ("GetEvaluatorDuration", "", MEASURED),
    ("GetEvaluatorDurationStages", "", MEASURED),
    ("GetFrameMetrics", "", MEASURED),
    ("GetFramesProcessed", "", MEASURED),
    ("GetFramesDropped", "", MEASURED),
    ("GetTrackingLatency", "", MEASURED),
    ("GetInputLatency", "", "0"),
    ("GetFrameTimestamp", "", "0"),
    ("GetTrackingFramerate", "", MEASURED),
    ("AddFakeDevice", '{"location":"User"}', "threw: Unable to determine resource directory from: User"),
    ("RemoveFakeDevice", "{}", "threw: Missing device_id"),
    ("StopMultiModelMode", "", "threw: Multi-model model is not active"),
    ("StartMultiModelMode",
     '{"device_id":1,"models":[{"model_name":"sample_hands.zdat"},{"bone_length_correction":true,"model_name":"sample_hands.zdat"}]}',
     '{"device_id":1,"models":[{"model_name":"sample_hands.zdat","serial_number":"sample_hands.zdat"},{"bone_length_correction":'
     'true,"model_name":"sample_hands.zdat","serial_number":"sample_hands.zdat|bone_length_correction"}]}'),
    ("StopMultiModelMode", "", UNCHANGED),
    ("GetCandidateModelsInfo", DEVICE, '{"candidate_models":[%s],"device_id":1}' % MODEL),
    ("SetModel", '{"device_id":1,"model_name":"sample_hands.zdat"}', UNCHANGED),
    ("GetModelInfo", '{"device_id":9}', '{"active_models":[],"device_id":9}'),
    ("GetHints", DEVICE, '{"active_hints":[],"device_id":1,"requested_hints":[]}'),
    ("SetRecordingSettings", '{"format":"bin2","recording_filename":"kept.bin2"}', UNCHANGED),
    ("StartRecording", "", UNCHANGED),
    ("IsRecording", DEVICE, '{"device_id":1,"recording":true}'),
    ("StopRecording", "{}",
     '{"num_recorded_frames":0,"recording_path":"SETTINGS/kept.bin2","recordings":[{"num_recorded_frames":0,'
     '"recording_path":"SETTINGS/kept.bin2"}]}'),
    ("RebootDevice", DEVICE, "error: Device does not support rebooting"),
    ("GetResourceDirectory", "", '{"resource_directory":"BIN/../bin","user_directory":"SETTINGS"}'),
    ("SubscribeImageStreaming", "", UNCHANGED),
    ("SubscribeFrameMetrics", "", UNCHANGED),
    ("SubscribePatchData", "", "error: Cannot subscribe to patches because patch streaming is disabled"),
    ("getversion", "", "error: Unexpected request"),
]


def request(kind, payload):
    return '{%s"type":"%s"}' % (f'"payload":{payload},' if payload else "", kind)


def reply(kind, payload, answer):
    error = ""
    if answer and answer.startswith(("error: ", "threw: ")):
        text = answer[7:] if answer.startswith("error") else "Exception occurred during message handling: " + answer[7:]
        error = '"error":%s,' % json.dumps(text)
    elif answer:
        payload = answer
    return '{%s%s"status":%d,"type":"%s"}' % (error, f'"payload":{payload},' if payload else "", error != "", kind)


class ControlRequests(unittest.TestCase):
    def setUp(self):
        samples = PROGRAM.parent
        self.server = Zelld(
            beside_program={"sample_hands.zdat": samples / "sample_hands.zdat"},
            settings={"test_assets": samples / "test_assets"},
            environment={"LIBVESK_FORCE_DEFAULT_FAKE_CAPTURE_DEVICE": "1"},
        )
        self.addCleanup(self.server.__exit__)
        self.server.wait_for_control_server()
        self.peer = Websocket(self.server.control_port)
        while '"device_id":1' not in self.peer.ask('{"type":"GetDevices"}'):  # it is announced a moment after the start
            time.sleep(0.01)

    def test_each_has_its_reply(self):
        for kind, payload, answer in EXCHANGES:
            with self.subTest(kind):
                expected = reply(kind, payload, answer)
                for name, folder in (("SETTINGS", "settings"), ("BIN", "bin")):
                    expected = expected.replace(name, str(self.server.directory / folder))
                answered = self.peer.ask(request(kind, payload))
                if answer == MEASURED:
                    answered = re.sub(r'"payload":.*,"status"', '"payload":MEASURED,"status"', answered)
                self.assertEqual(answered, expected.replace("/", r"\/"))
        self.assertEqual(self.server.stop(), 0)

    def test_changes_are_stored_when_they_are_answered(self):
        for kind, payload in (("SetPause", "true"), ("SetImageMask", '{"device_id":1,"grey_level":7}'),
                              ("SetMountCorrection", '{"enabled":false}')):
            self.peer.ask(request(kind, payload))
        self.server.stop(signal.SIGKILL)
        stored = json.loads((self.server.directory / "settings" / "hand_tracker_config.json").read_text())
        self.assertIs(stored["paused"], True)
        self.assertEqual(stored["cameras"][SERIAL]["grey_level"], 7)
        self.assertIs(stored["mount_correction"]["enabled"], False)

    def test_each_survives_payloads_of_the_wrong_kind(self):
        kinds = sorted({kind for kind, _, _ in EXCHANGES if not kind.startswith("Subscribe")})
        for payload in ("", "null", "[]", '"text"', "-1e300", '{"device_id":{},"models":[[]],"device_transform":[null]}'):
            for kind in kinds:
                with self.subTest(kind, payload=payload):
                    answer = json.loads(self.peer.ask(request(kind, payload)))
                    self.assertEqual(answer["type"], kind)
                    self.assertEqual("error" in answer, answer["status"] == 1)
        self.assertEqual(self.server.stop(), 0)


if __name__ == "__main__":
    unittest.main()
