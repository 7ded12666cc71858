"""libZellC as a developer gets it: installed, found by pkg-config, compiled against with a C compiler."""

import json
import os
import pathlib
import re
import shlex
import signal
import subprocess
import tempfile
import unittest

from zelld import PATIENCE, PROGRAM, Zelld

BUILD = os.environ["ZELL_BUILD"]
HERE = pathlib.Path(__file__).parent


def run(*command, **options):
    return subprocess.run([*map(str, command)], check=True, stdout=subprocess.PIPE, text=True, **options).stdout


class ClientLibrary(unittest.TestCase):
    @classmethod
    def setUpClass(cls):
        directory = tempfile.TemporaryDirectory(prefix="zell-install-test-")
        cls.addClassCleanup(directory.cleanup)
        cls.prefix = pathlib.Path(directory.name)
        # Naming the component keeps off the list of installed files, which is root's after an installation with sudo.
        run("cmake", "--install", BUILD, "--component", "Unspecified", "--prefix", cls.prefix)

    def test_the_files_are_where_they_belong(self):
        for name in ("bin/zelld", "bin/zellctl", "include/ZellC.h", "include/ZellRecords.h", "lib/libZellC.so",
                     "lib/libZellC.so.6", "lib/pkgconfig/ZellC.pc"):
            self.assertTrue((self.prefix / name).exists(), name)

    def test_it_exports_the_functions_of_its_header_and_nothing_else(self):
        told = re.findall(r"^ZELL_API .*?(Zell\w+)\(", (self.prefix / "include/ZellC.h").read_text(), re.M)
        exported = run("nm", "-D", "--defined-only", self.prefix / "lib/libZellC.so.6").split()[2::3]
        self.assertEqual(sorted(exported), sorted(told))

    def start_palm_positions(self, server, *arguments):
        """The example, compiled as a developer would, against a server that client_config.json names."""
        environment = {**os.environ, "PKG_CONFIG_PATH": str(self.prefix / "lib/pkgconfig")}
        flags = shlex.split(os.environ["CFLAGS"])  # those of a sanitizer, which a program must share with its libraries
        flags += run("pkg-config", "--cflags", "--libs", "ZellC", env=environment).split()
        program = self.prefix / "bin/palm_positions"
        strict = ("-std=c99", "-pedantic", "-Wall", "-Wextra", "-Werror")
        run("cc", *strict, HERE / "palm_positions.c", "-o", program, *flags)
        (self.prefix / "bin/client_config.json").write_text(server)
        environment = {"LD_LIBRARY_PATH": self.prefix / "lib", "LIBVESK_LOGDIR": self.prefix, "LIBVESK_VERBOSE": "1",
                       "LIBVESK_LOG_LEVEL": "trace"}
        process = subprocess.Popen([program, *arguments], env={**os.environ, **environment}, stdout=subprocess.PIPE,
                                   stderr=subprocess.STDOUT, text=True)
        self.addCleanup(process.stdout.close)
        self.addCleanup(process.wait)
        self.addCleanup(process.kill)
        return process

    def test_a_small_c_program_sees_the_hands_that_a_server_sends(self):
        with subprocess.Popen([os.environ["HAND_SERVER"]], stdin=subprocess.PIPE, stdout=subprocess.PIPE, text=True) as server:
            output, _ = self.start_palm_positions(server.stdout.readline(), "3").communicate(timeout=PATIENCE)
            server.stdin.close()
        self.assertEqual(len(re.findall(r"^left hand at \d+\.0 200\.0 -1\.5$", output, re.M)), 3, output)
        trace = (self.prefix / "zellc_log.txt").read_text()
        self.assertRegex(trace, r"ConnectionExports,\d+: ZellOpenConnection\(\) \.\.\.")
        self.assertRegex(trace, r"ConnectionExports,\d+: ZellOpenConnection\(\) return 0")

    def test_it_keeps_running_when_zelld_is_killed_and_restarted(self):
        samples = PROGRAM.parent
        with Zelld(beside_program={"sample_hands.zdat": samples / "sample_hands.zdat"},
                   settings={"test_assets": samples / "test_assets"},
                   environment={"LIBVESK_FORCE_DEFAULT_FAKE_CAPTURE_DEVICE": "1"}) as server:
            config = {"tracking_server_port": server.port, "tracking_server_num_ports": 1}
            application = self.start_palm_positions(json.dumps(config))

            def wait_for(text):
                for line in application.stdout:
                    if text in line:
                        return
                self.fail(f"The application ended without writing {text!r}")

            wait_for("hand at")
            server.stop(signal.SIGKILL)
            wait_for("The server is gone")
            server.start()
            wait_for("Connected")
            wait_for("hand at")


if __name__ == "__main__":
    unittest.main()
