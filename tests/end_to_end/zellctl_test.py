"""The commands of zellctl against a running server, with one and with two replayed cameras."""

import base64
import hashlib
import signal
import socket
import struct
import time
import unittest

from zelld import Zelld, free_port


def recording(images=4, rows=480, columns=384):
    return struct.pack(">4I", 0x803, images, rows, columns) + bytes(images * rows * columns)


SERIALS = ["FAKE-DEVICE-SERIAL-NUMBER-1", "FAKE-DEVICE-SERIAL-NUMBER-2"]


def accept_websocket(listener):
    with listener.accept()[0] as connection:
        stream = connection.makefile("rwb")  # open until the stream is closed
    headers = dict(line.split(b": ", 1) for line in iter(stream.readline, b"\r\n") if b": " in line)
    key = headers[b"Sec-WebSocket-Key"].strip() + b"258EAFA5-E914-47DA-95CA-C5AB0DC85B11"
    stream.write(b"HTTP/1.1 101 Switching Protocols\r\nUpgrade: websocket\r\nConnection: Upgrade\r\n")
    stream.write(b"Sec-WebSocket-Accept: " + base64.b64encode(hashlib.sha1(key).digest()) + b"\r\n\r\n")
    stream.flush()
    return stream


class Zellctl(unittest.TestCase):
    def serve(self, address="127.0.0.1"):
        port = free_port()
        settings = {"broadcast_server_port": port, "broadcast_server_ip": address}
        server = Zelld(settings={"hand_tracker_config.json": settings})
        self.addCleanup(server.__exit__)
        server.wait_for("Running telemetry server on")
        return server, port

    def play(self, server):
        """A camera, until the process gets a line."""
        (server.directory / 'a"b.bin').write_bytes(recording())
        (server.directory / "calibration.txt").write_text(" ".join(["1"] * 71))
        files = ["--name", 'a"b.bin', "--filepath", server.directory, "--calibration", "calibration.txt"]
        play = server.zellctl("play", *files, "--camera_type", "VRO350")
        self.addCleanup(play.__exit__, None, None, None)
        self.addCleanup(play.kill)
        return play, [play.stdout.readline() for _ in range(6)]

    def run_all(self, server, *expectations):
        """Each is a command, what it prints and its status, soon: devices and their settings need a moment."""
        for command, *expected in expectations:
            with self.subTest(command):
                deadline = time.monotonic() + 20
                while True:
                    process = server.zellctl(*command.split())
                    result = [process.communicate(timeout=60)[0], process.returncode]
                    if result == expected or time.monotonic() > deadline:
                        break
                self.assertEqual(result, expected)

    def test_play_shows_a_recording_until_enter_is_pressed(self):
        server, _ = self.serve()
        play, started = self.play(server)
        self.assertEqual(started[0], 'Starting playback of VRO350 video with name: a"b.bin\n')
        self.assertEqual(started[3:], ["Created video playback device with ID: 1\n", "Playback started.\n",
                                       "Press 'Enter' to stop playback\n"])
        server.wait_for("Fake device added")
        rest, _ = play.communicate("\n", timeout=60)
        self.assertEqual(rest, "Stopping playback for device 1\nVideo playback device stopped.\n")
        self.assertEqual(play.returncode, 0)
        server.wait_for("Fake device was removed")

        interrupted, _ = self.play(server)
        interrupted.send_signal(signal.SIGINT)
        rest, _ = interrupted.communicate(timeout=60)
        self.assertEqual(rest, "Stopping playback for device 2\nVideo playback device stopped.\n")

        refused = server.zellctl("play", "--name", "missing.bin2", "--filepath", server.directory)
        text, _ = refused.communicate(timeout=60)
        self.assertIn(f"Error: Exception occurred during message handling: Unable to add fake device at: {server.directory}", text)
        self.assertEqual(refused.returncode, 0)

    def test_what_is_set_is_there_after_a_restart(self):
        server, _ = self.serve()
        self.play(server)
        self.run_all(
            server,
            ("config orientation inverted", "", 0),
            ("config images-streaming off", "", 0),
            ("config tracking pause", "", 0),
            ("config image-masking 0.1 0.2 0 0.5 100.9", "", 0),
            ("config orientation automatic", "Error occurred: Failed to set device orientation\nExiting.\n", 1),
            ("config tracking resume images-streaming on", "", 109),
            ("config image-masking 1 2 3", "Error occurred: Incorrect number of inputs. Expected: 4 or 5, actual: 3. Pass "
                                           "--help for more information\nExiting.\n", 1),
            ("config tracking off", "Error occurred: Cannot parse off, please consult zellctl config tracking --help for more "
                                    "information.\nExiting.\n", 1),
            ("config orientation normal --device X",
             f'Error occurred: Error: Cannot set orientation for device "X" which is not currently connected\n'
             f"Available devices:\nDevice: {SERIALS[0]}\n\n\nExiting.\n", 1),
        )
        self.assertEqual(server.stop(), 0)
        server.start()
        server.wait_for("Running telemetry server on")
        self.play(server)
        self.run_all(
            server,
            ("config orientation", f"Device: {SERIALS[0]} - Orientation: fixed-inverted\n", 0),
            ("config images-streaming", "Image streaming to clients is disabled\n", 0),
            ("config tracking", "Tracking service is paused\n", 0),
            ("config image-masking", f"Device: {SERIALS[0]} - Mask Config: 0.1, 0.2, 0, 0.5, grey level: 100\n", 0),
            ("devices", "==== Device 1 ====\nType:             FakeCaptureDevice\nFirmware version: UNKNOWN\n"
                        f"Serial number:    {SERIALS[0]}\nTracking:         false\nOrientation:      fixed-inverted\n"
                        "Client count:     0\n\n", 0),
        )

    def test_one_of_two_cameras_is_chosen_by_its_serial_number(self):
        server, _ = self.serve()
        self.run_all(
            server,
            ("devices", "No devices connected to the service.\n", 0),
            ("config orientation", "", 0),
            ("config orientation normal",
             "Error occurred: Cannot set orientation: no devices connected to the service\nExiting.\n", 1),
            ("threshold --set 0 1",
             "Error occurred: Cannot set thresholds, no devices connected to the service.\nExiting.\n", 1),
            ("record --stop --device 1", "Error occurred: No devices available to record with\nExiting.\n", 1),
        )
        self.play(server)
        self.play(server)
        which = f"Please specify which device\nAvailable devices:\nDevice: {SERIALS[0]}\nDevice: {SERIALS[1]}\n"
        refusal = "Error: Not implemented in production builds.\n"
        self.run_all(
            server,
            ("config orientation inverted", f"Error occurred: {which}\nExiting.\n", 1),
            ("config image-masking 1 0 0 0", f"Error occurred: {which}\nExiting.\n", 1),
            (f"config orientation inverted --device {SERIALS[1]}", "", 0),
            (f"config --device {SERIALS[1]} image-masking 1 0 0 0", "", 0),
            ("config image-masking", f"Device: {SERIALS[0]} - Mask Config: 0, 0, 0, 0, grey level: 0\n"
                                     f"Device: {SERIALS[1]} - Mask Config: 1, 0, 0, 0, grey level: 0\n", 0),
            ("threshold --set 0.5 0.25", refusal * 2, 0),
        )

    def test_record_says_what_it_cannot_do(self):
        server, _ = self.serve()
        self.play(server)
        self.run_all(
            server,
            ("RECORD --DEVICE 1", "Error occurred: --name must be provided to start a recording\nExiting.\n", 1),
            ("record --device 1 --name a.bin --repeat",
             "Error occurred: --num_frames must be provided to repeat a recording\nExiting.\n", 1),
            ("record --device 1 --name a.BIN", "Error occurred: Only bin or bin2 formats supported\nExiting.\n", 1),
            ("record --device 1 --name a.BIN --save-settings", "Error: only bin or bin2 formats supported", 0),
            ("record --device 1 --stop", "Error occurred: Exception occurred during message handling: TrackingRunner is not "
                                         "recording\nExiting.\n", 1),
            ("record --device 1 --name x/a.bin --save-settings",
             "Calibration file path: x/a_calibration.json\nSettings saved successfully", 0),
        )
        text, _ = server.zellctl("record", "--device", "1}", "--name", "a.bin2").communicate(timeout=60)
        self.assertIn("""Error occurred: Malformed request, invalid JSON: '{"type":"StartRecording","payload":{"device_id":1},""", text)

    def test_a_server_that_does_not_answer_in_time(self):
        server, port = self.serve()
        self.assertEqual(server.stop(), 0)
        with socket.create_server(("127.0.0.1", port)) as listener:
            config = server.zellctl("config", "tracking")
            with accept_websocket(listener), accept_websocket(listener):
                self.assert_no_response(config)

            # A recording may take minutes to load, but not without the server. Ctrl-C leaves the tool alive meanwhile: it
            # has a camera to take away.
            play = server.zellctl("play", "--name", "a.bin2")
            with accept_websocket(listener) as version:
                version.read(1)  # the beginning of the request
            with accept_websocket(listener) as loading:
                loading.read(1)
                play.send_signal(signal.SIGINT)
                time.sleep(0.5)
            self.assert_no_response(play)

    def assert_no_response(self, tool):
        text, _ = tool.communicate(timeout=60)
        self.assertIn("Error occurred: Failed to get a response from the server, is the Kestrover Tracking service running?", text)
        self.assertEqual(tool.returncode, 1)

    def test_zellctl_reaches_an_ipv6_server(self):
        server, _ = self.serve("::1")
        text, _ = server.zellctl("--help").communicate(timeout=60)
        self.assertNotIn("Warning", text)

    def test_output_that_is_lost_shows_in_the_exit_status(self):
        server, _ = self.serve()
        with open("/dev/full", "w") as full:
            with server.zellctl("--help", stdout=full) as process:
                self.assertNotEqual(process.wait(60), 0)

    def test_zellctl_without_a_server(self):
        server, _ = self.serve()
        self.assertEqual(server.stop(), 0)
        warning = "Warning: Unable to connect to Kestrover Tracking Service, some features have been disabled.\n"
        nobody = server.zellctl("play", "--name", "a.bin2")
        text, _ = nobody.communicate(timeout=60)
        self.assertEqual(text, warning + "Error occurred: Socket could not connect to Kestrover Tracking Service after 5 "
                                         "attempts.\nExiting.\n")
        self.assertEqual(nobody.returncode, 1)


if __name__ == "__main__":
    unittest.main()
