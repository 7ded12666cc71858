"""From the camera's image to the applications: a played recording, the sample model and whole programs between them."""

import json
import math
import os
import pathlib
import subprocess
import time
import unittest

from application import DEVICE_CENTER, PRIMARY_CAMERA, Application
from websocket import Websocket
from zelld import PATIENCE, Zelld

SAMPLES = pathlib.Path(os.environ["ZELL_BUILD"]) / "bin"
ASSETS = SAMPLES / "test_assets"
ALLOWED_ERROR = 1  # millimetres
FAST = ("--fps", 200)
HALF_BASELINE = 20  # from the device's centre to its first camera


def palms(frame):
    return {hand["side"]: hand["palm"] for hand in frame["hands"]}


class Road(unittest.TestCase):
    def setUp(self):
        # Under two names, so that there is another model to change to.
        model = SAMPLES / "sample_hands.zdat"
        self.server = Zelld(beside_program={model.name: model, "other_hands.zdat": model})
        self.addCleanup(self.server.__exit__)
        self.server.wait_for_control_server()

    def play(self, *options):
        """Shows the sample recording as a camera until a line is written to the process."""
        recording = self.server.directory / "sample.bin"
        if not recording.exists():
            compressed = ASSETS / "desktop-no-hand-one-hand-two-hand.bin.zst"
            subprocess.run(["zstd", "-dq", compressed, "-o", recording], check=True)
            (self.server.directory / "calibration.json").symlink_to(ASSETS / "desktop-calibration.json")
        return self.play_file(recording.name, "calibration.json", *options)

    def play_file(self, name, calibration, *options):
        names = ["--filepath", self.server.directory, "--name", name, "--calibration", calibration]
        playing = self.server.zellctl("play", *names, "--camera_type", "VRO350", *options)
        self.addCleanup(playing.communicate)
        self.addCleanup(playing.kill)
        while "Press 'Enter'" not in playing.stdout.readline():
            self.assertIsNone(playing.poll())
        return playing

    def application(self, origin=DEVICE_CENTER):
        application = Application(self.server, origin)
        self.addCleanup(application.kill)
        return application

    def test_hands_reach_each_application_as_it_wants_them(self):
        playing = self.play(*FAST)
        curves = json.loads((ASSETS / "hand_curves.json").read_text())
        shifts = {self.application(DEVICE_CENTER): 0, self.application(PRIMARY_CAMERA): -HALF_BASELINE}
        for application, shift in shifts.items():
            with self.subTest(shift=shift):
                self.follow(application, curves, shift)

        # The camera ends with the zellctl that plays it.
        playing.communicate("\n")
        self.assertEqual(playing.returncode, 0)
        for application in shifts:
            application.next("device gone")
            self.assertEqual(application.stop(), 0)
        self.assertEqual(self.server.stop(), 0)

    def follow(self, application, curves, shift):
        """Compares all frames from one beginning of the recording to its end."""
        frame = application.next("frame", lambda frame: not frame["hands"])
        end = (frame["id"] // len(curves) + 1) * len(curves)
        previous, ids, worst, seen = {"id": -1, "time": 0}, {}, 0, 0
        while frame["id"] < end:
            self.assertGreater(frame["id"], previous["id"])
            self.assertGreater(frame["time"], previous["time"])
            expected = {side: palm for side, palm in curves[frame["id"] % len(curves)].items() if palm}
            self.assertEqual(palms(frame).keys(), expected.keys(), frame)
            for hand in frame["hands"]:
                x, y, z = expected[hand["side"]]
                worst = max(worst, math.dist(hand["palm"], (x + shift, y, z)))
                self.assertEqual(ids.setdefault(hand["side"], hand["id"]), hand["id"])
                seen += 1
            previous, frame = frame, application.next("frame")
        self.assertLess(worst, ALLOWED_ERROR)
        self.assertEqual(len(set(ids.values())), 2)
        self.assertGreater(seen, 100)

    def test_what_was_recorded_plays_back_and_is_tracked(self):
        application = self.application()
        for device, name in ((1, "again.bin2"), (3, "again.bin")):
            with self.subTest(name):
                playing = self.play(*FAST)
                application.next_hands()
                record = self.server.zellctl("record", "--device", device, "--name", self.server.directory / name)
                self.addCleanup(record.kill)
                while "Press 'Enter'" not in record.stdout.readline():
                    self.assertIsNone(record.poll())
                application.forget()
                for _ in range(200):
                    application.next_hands()
                rest, _ = record.communicate("\n", timeout=PATIENCE)
                self.assertRegex(rest, r'^Recordings:\n{path: ".*/%s", num_frames: \d{3,}}\n$' % name)
                playing.communicate("\n")
                application.next("device gone")

                again = self.play_file(name, "again_calibration.json")
                application.next_hands()
                again.communicate("\n")
                application.next("device gone")

    def test_whoever_was_killed_finds_the_others_again(self):
        application, playing = self.application(), self.play(*FAST)
        application.next_hands()

        playing.communicate("\n")
        application.next("device gone")
        self.play(*FAST)
        application.next_hands()

        application.kill()
        application = self.application()
        application.next_hands()

        # An application also waits for a server, and that for a camera.
        self.server.kill()
        application.next("lost")
        another = self.application()
        self.server.start()
        self.server.wait_for_control_server()
        self.play(*FAST)
        for waiting in (application, another):
            waiting.next_hands()

    def test_it_ends_at_once_whatever_goes_on(self):
        self.play(*FAST)
        applications = [self.application() for _ in range(20)]
        for application in applications:
            application.next_hands()
        recording = self.server.directory / "recorded.bin2"
        record = self.server.zellctl("record", "--device", 1, "--name", recording, "--num_frames", 100_000)
        record.communicate(timeout=PATIENCE)
        peer = Websocket(self.server.control_port)
        for name in ("other_hands.zdat", "sample_hands.zdat") * 5:
            request = {"type": "SetModel", "payload": {"device_id": 1, "model_name": name}}
            self.assertEqual(json.loads(peer.ask(json.dumps(request)))["status"], 0)

        asked = time.monotonic()
        self.assertEqual(self.server.stop(), 0)
        self.assertLess(time.monotonic() - asked, 5)
        self.assertGreater(recording.stat().st_size, 0)
        for application in applications:
            application.next("lost")


if __name__ == "__main__":
    unittest.main()
