"""The control channel and zellctl against a running server."""

import base64
import hashlib
import socket
import struct
import threading
import unittest

from zelld import Zelld, free_port


def recording(images=4, rows=480, columns=384):
    return struct.pack(">4I", 0x803, images, rows, columns) + bytes(images * rows * columns)


class Websocket:
    """Speaks just enough of the protocol for short texts."""

    def __init__(self, port):
        with socket.create_connection(("127.0.0.1", port), 30) as connection:
            self.stream = connection.makefile("rwb")
        self.stream.write(
            b"GET / HTTP/1.1\r\nHost: localhost\r\nUpgrade: websocket\r\nConnection: Upgrade\r\n"
            b"Sec-WebSocket-Version: 13\r\nSec-WebSocket-Key: dGhlIHNhbXBsZSBub25jZQ==\r\n\r\n"
        )
        self.stream.flush()
        while self.stream.readline() != b"\r\n":
            pass

    def ask(self, text):
        data = text.encode()
        head = struct.pack(">BB", 0x81, 0x80 | len(data)) if len(data) < 126 else struct.pack(">BBH", 0x81, 0xFE, len(data))
        self.stream.write(head + bytes(4) + data)
        self.stream.flush()
        length = self.stream.read(2)[1]
        if length == 126:
            (length,) = struct.unpack(">H", self.stream.read(2))
        return self.stream.read(length).decode()


class Control(unittest.TestCase):
    def serve(self, address="127.0.0.1"):
        port = free_port()
        settings = {"broadcast_server_port": port, "broadcast_server_ip": address}
        server = Zelld(settings={"hand_tracker_config.json": settings})
        self.addCleanup(server.__exit__)
        server.wait_for("Running telemetry server on")
        return server, port

    def test_requests_get_their_replies(self):
        server, port = self.serve()
        settings = server.directory / "settings"
        peer = Websocket(port)
        cases = {
            '{"type":"GetVersion"}': '{"payload":"3.0.0","status":0,"type":"GetVersion"}',
            "GetVersionXYZ": "Version=3.0.0",
            '{"type":"SetImageScalingEnabled","payload":true}': '{"payload":true,"status":0,"type":"SetImageScalingEnabled"}',
            '{"type":"GetImageScaleFactor"}': '{"payload":1.000000,"status":0,"type":"GetImageScaleFactor"}',
            '{"type":"GetConfidenceValues"}': '{"error":"Not implemented in production builds.","status":1,"type":"GetConfidenceValues"}',
            '{"type":"RebootDevice","payload":{"device_id":"3"}}': '{"error":"Device does not support rebooting","payload":{"device_id":"3"},"status":1,"type":"RebootDevice"}',
            '{"type":"RemoveFakeDevice","payload":{}}': '{"error":"Exception occurred during message handling: Missing device_id","payload":{},"status":1,"type":"RemoveFakeDevice"}',
            '{"type":"AddFakeDevice","payload":{"location":"User"}}': '{"error":"Exception occurred during message handling: Unable to determine resource directory from: User","payload":{"location":"User"},"status":1,"type":"AddFakeDevice"}',
        }
        for request, reply in cases.items():
            self.assertEqual(peer.ask(request), reply)
        self.assertIn(str(settings).replace("/", r"\/"), peer.ask('{"type":"GetResourceDirectory"}'))

        self.assertEqual(server.stop(), 0)

    def test_play_shows_a_recording_until_enter_is_pressed(self):
        server, _ = self.serve()
        (server.directory / 'a"b.bin').write_bytes(recording())
        (server.directory / "calibration.txt").write_text(" ".join(["1"] * 71))
        options = ["--filepath", server.directory, "--calibration", "calibration.txt", "--camera_type", "VRO350"]
        play = server.zellctl("play", "--name", 'a"b.bin', *options)
        started = [play.stdout.readline() for _ in range(6)]
        self.assertEqual(started[0], 'Starting playback of VRO350 video with name: a"b.bin\n')
        self.assertEqual(started[3:], ["Created video playback device with ID: 1\n", "Playback started.\n",
                                       "Press 'Enter' to stop playback\n"])
        server.wait_for("Fake device added")
        rest, _ = play.communicate("\n", timeout=60)
        self.assertEqual(rest, "Stopping playback for device 1\nVideo playback device stopped.\n")
        self.assertEqual(play.returncode, 0)
        server.wait_for("Fake device was removed")

        refused = server.zellctl("play", "--name", "missing.bin2", "--filepath", server.directory)
        text, _ = refused.communicate(timeout=60)
        self.assertIn(f"Error: Exception occurred during message handling: Unable to add fake device at: {server.directory}", text)
        self.assertEqual(refused.returncode, 0)

    def test_a_server_that_does_not_answer_in_time(self):
        server, port = self.serve()
        self.assertEqual(server.stop(), 0)

        def accept_and_say_nothing(listener):
            for _ in range(2):
                stream = listener.accept()[0].makefile("rwb")
                headers = dict(line.split(b": ", 1) for line in iter(stream.readline, b"\r\n") if b": " in line)
                key = headers[b"Sec-WebSocket-Key"].strip() + b"258EAFA5-E914-47DA-95CA-C5AB0DC85B11"
                stream.write(b"HTTP/1.1 101 Switching Protocols\r\nUpgrade: websocket\r\nConnection: Upgrade\r\n")
                stream.write(b"Sec-WebSocket-Accept: " + base64.b64encode(hashlib.sha1(key).digest()) + b"\r\n\r\n")
                stream.flush()
                streams.append(stream)

        streams = []
        with socket.create_server(("127.0.0.1", port)) as listener:
            silent = threading.Thread(target=accept_and_say_nothing, args=[listener])
            silent.start()
            play = server.zellctl("play", "--name", "a.bin2")
            text, _ = play.communicate(timeout=60)
            silent.join()
        for stream in streams:
            stream.close()
        self.assertIn("Error occurred: Failed to get a response from the server, is the Kestrover Tracking service running?", text)
        self.assertEqual(play.returncode, 1)

    def test_zellctl_reaches_an_ipv6_server(self):
        server, _ = self.serve("::1")
        text, _ = server.zellctl("--help").communicate(timeout=60)
        self.assertNotIn("Warning", text)

    def test_output_that_is_lost_shows_in_the_exit_status(self):
        server, _ = self.serve()
        with open("/dev/full", "w") as full:
            self.assertNotEqual(server.zellctl("--help", stdout=full).wait(60), 0)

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
