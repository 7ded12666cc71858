"""The server as an operator sees it: started, told to stop, configured by files and environment."""

import contextlib
import os
import resource
import signal
import socket
import struct
import subprocess
import time
import unittest

from plain_application import Application
from zelld import Zelld

STARTED = "Starting Kestrover Tracking Server"
FAKE_DEVICE = {"LIBVESK_FORCE_DEFAULT_FAKE_CAPTURE_DEVICE": "1"}


def test_assets():
    """What the default fake device plays."""
    images, rows, columns = 4, 24, 32
    recording = struct.pack(">4I", 0x803, images, rows, columns) + bytes(images * rows * columns)
    compressed = subprocess.run(["zstd", "-c"], input=recording, stdout=subprocess.PIPE, check=True).stdout
    return {
        "test_assets/desktop-no-hand-one-hand-two-hand.bin.zst": compressed,
        "test_assets/desktop-flat-calib-file.txt": " ".join(["1"] * 71).encode(),
    }


class ServerLifetime(unittest.TestCase):
    def test_signals_end_it_in_order(self):
        for number in (signal.SIGINT, signal.SIGTERM):
            with self.subTest(number), Zelld() as server:
                server.wait_for(STARTED)
                self.assertEqual(server.stop(number), 0)
                log = server.log()
                ends = [log.index(text) for text in ("Signal Exit", "Stopping Kestrover Tracking Server", "Finished")]
                self.assertEqual(ends, sorted(ends))
                self.assertIn("Finished", (server.directory / "tracker_log.txt").read_text())

    def test_the_default_fake_device_plays_the_test_assets(self):
        with Zelld(settings=test_assets(), environment=FAKE_DEVICE) as server:
            server.wait_for(STARTED)
            self.assertEqual(server.stop(), 0)

    def test_it_ends_within_seconds_at_any_moment(self):
        for seconds in (0, 0.05, 0.2, 1):
            with self.subTest(seconds), Zelld(settings=test_assets(), environment=FAKE_DEVICE) as server:
                server.wait_for("Server Listening Settings")
                time.sleep(seconds)
                asked = time.monotonic()
                self.assertEqual(server.stop(), 0)
                self.assertLess(time.monotonic() - asked, 5)

    def test_a_failed_start_shows_in_the_exit_status(self):
        # The device's recording isn't there.
        with Zelld(environment=FAKE_DEVICE) as server:
            self.assertNotEqual(server.wait(), 0)
            self.assertIn("Exit with exception: ", server.log())

    def test_it_outlives_whoever_reads_its_output(self):
        reader, output = os.pipe()
        with Zelld(output=output) as server:
            os.close(output)
            os.read(reader, 1)
            os.close(reader)
            time.sleep(0.2)
            self.assertEqual(server.stop(), 0)
            self.assertIn("Finished", (server.directory / "tracker_log.txt").read_text())

    def test_leaked_connections_leave_room_for_others(self):
        usual, most = resource.getrlimit(resource.RLIMIT_NOFILE)
        resource.setrlimit(resource.RLIMIT_NOFILE, (64, most))
        try:
            server = Zelld()
        finally:
            resource.setrlimit(resource.RLIMIT_NOFILE, (usual, most))
        with server, contextlib.ExitStack() as leaked:
            server.wait_for_control_server()
            for _ in range(100):
                leaked.enter_context(socket.create_connection(("127.0.0.1", server.port)))
            with contextlib.closing(Application(server.port)) as application:
                application.authenticate()

    def test_listening_settings_come_from_the_file_beside_the_program(self):
        config = {"zell_server_config": {"port": "2000", "num_ports": 3}}
        with Zelld(beside_program={"ServerConfig.json": config}) as server:
            server.wait_for('Server Listening Settings: IP 127.0.0.1 Base Port 2000 Range 3 Pipe Name "Zell Tessaly"')

    def test_the_log_tells_which_port_is_served(self):
        with Zelld() as first:
            first.wait_for(f"Serving applications at tcp:127.0.0.1:{first.port}")
            config = {"zell_server_config": {"port": first.port, "num_ports": 3}}
            with Zelld(beside_program={"ServerConfig.json": config}) as second:
                log = second.wait_for("Serving applications at")
                self.assertRegex(log, f"at tcp:127.0.0.1:({first.port + 1}|{first.port + 2})\\b")

    def test_statistics_are_written_again_and_again(self):
        sources = (
            {"settings": {"config.json": {"log_stats_timeout": 0.02}}},
            {"environment": {"LIBVESK_LOG_STATS_TIMEOUT": "0.02"}},
        )
        for source in sources:
            with self.subTest(source), Zelld(**source) as server:
                server.wait_for("Counter Report:", times=2)
                self.assertEqual(server.stop(), 0)


if __name__ == "__main__":
    unittest.main()
