"""Applications of several kinds at a running server: one replayed camera, real tracking, no code of ours between them."""

import subprocess
import unittest

from plain_application import Application, device_of, image_of
from zelld import PROGRAM, Zelld

SAMPLES = PROGRAM.parent
ASSETS = SAMPLES / "test_assets"
HALF_BASELINE = 20  # millimetres
IMAGES = 2


class Applications(unittest.TestCase):
    def setUp(self):
        pixels = subprocess.run(["zstd", "-dc", ASSETS / "desktop-no-hand-one-hand-two-hand.bin.zst"],
                                stdout=subprocess.PIPE, check=True).stdout
        recording = {"hands.bin": pixels, "calibration.json": ASSETS / "desktop-calibration.json"}
        self.server = Zelld(beside_program={"sample_hands.zdat": SAMPLES / "sample_hands.zdat"}, settings=recording)
        self.addCleanup(self.server.__exit__)
        self.server.wait_for("Running telemetry server on")
        play = self.server.zellctl("play", "--name", "hands.bin", "--filepath", self.server.directory / "settings",
                                   "--calibration", "calibration.json", "--camera_type", "VRO350")
        self.addCleanup(play.communicate, "\n")
        while "Playback started" not in play.stdout.readline():
            pass

    def connect(self, **introduction):
        application = Application(self.server.port)
        self.addCleanup(application.close)
        self.assertEqual(application.authenticate(**introduction)[2], 0)
        return application, device_of(application.find(409))

    def palms(self, application, count):
        """The first palm of each of so many frames that show a hand, by frame id."""
        palms = {}
        while len(palms) < count:
            frame = application.find(400).sub(400)
            if 3 in frame:
                palms[frame[7]] = frame.sub(3, 4, 1).numbers()
        return palms

    def test_each_gets_what_it_asked_for_and_no_more(self):
        viewer, device = self.connect(capabilities=0)
        old, device_without_calibration = self.connect(capabilities=0, version="3.0.0", origin=1)
        self.assertIn("calibration", device)
        self.assertNotIn("calibration", device_without_calibration)

        viewer.request(206, (230, IMAGES), (231, 0))
        policies = [viewer.find(306)[306] & IMAGES for _ in ("introduction", "request")]
        self.assertEqual(policies, [0, IMAGES])
        image = image_of(viewer.find("image"))
        self.assertEqual((image["serial"], image["images"][0][0]), (device["serial"], device["size"]))

        # The same hands, seen from the middle of the device and from its first camera.
        centred, from_camera = self.palms(viewer, 150), self.palms(old, 150)
        common = centred.keys() & from_camera.keys()
        self.assertGreater(len(common), 10)
        for frame in common:
            self.assertAlmostEqual(centred[frame][0] - from_camera[frame][0], HALF_BASELINE, 3)
            self.assertEqual(centred[frame][1:], from_camera[frame][1:])
        self.assertEqual(old.seen["image"], 0)

        viewer.request(206, (230, 0), (231, IMAGES))
        self.assertEqual(viewer.find(306)[306] & IMAGES, 0)

    def test_one_that_knows_several_devices_hears_of_those_it_names(self):
        application, device = self.connect()
        application.request(230, (232, "no_such_hint"), serial=device["serial"])
        application.request(201, (201, b""))
        application.find(315)
        self.assertEqual(application.seen[400], 0)
        application.request(229, (229, device["serial"]))
        self.assertEqual(application.find(400).serial, device["serial"])


if __name__ == "__main__":
    unittest.main()
