"""libZellC as a developer gets it: installed, found by pkg-config, compiled against with a C compiler."""

import os
import pathlib
import re
import subprocess
import tempfile
import unittest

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
        run("cmake", "--install", BUILD, "--prefix", cls.prefix)

    def test_the_files_are_where_they_belong(self):
        for name in ("bin/zelld", "bin/zellctl", "include/ZellC.h", "include/ZellRecords.h", "lib/libZellC.so",
                     "lib/libZellC.so.6", "lib/pkgconfig/ZellC.pc"):
            self.assertTrue((self.prefix / name).exists(), name)

    def test_it_exports_the_functions_of_its_header_and_nothing_else(self):
        told = re.findall(r"^ZELL_API .*?(Zell\w+)\(", (self.prefix / "include/ZellC.h").read_text(), re.M)
        exported = run("nm", "-D", "--defined-only", self.prefix / "lib/libZellC.so.6").split()[2::3]
        self.assertEqual(sorted(exported), sorted(told))

    def test_a_small_c_program_sees_hands(self):
        environment = {**os.environ, "PKG_CONFIG_PATH": str(self.prefix / "lib/pkgconfig")}
        flags = run("pkg-config", "--cflags", "--libs", "ZellC", env=environment).split()
        program = self.prefix / "bin/palm_positions"
        strict = ("-std=c99", "-pedantic", "-Wall", "-Wextra", "-Werror")
        run("cc", *strict, HERE / "palm_positions.c", "-o", program, *flags)

        with subprocess.Popen([os.environ["HAND_SERVER"]], stdin=subprocess.PIPE, stdout=subprocess.PIPE, text=True) as server:
            (self.prefix / "bin/client_config.json").write_text(server.stdout.readline())
            environment = {"LD_LIBRARY_PATH": self.prefix / "lib", "LIBVESK_LOGDIR": self.prefix,
                           "LIBVESK_LOG_LEVEL": "trace", "LIBVESK_VERBOSE": "1"}
            output = run(program, 3, env={**os.environ, **environment}, timeout=60)
            server.stdin.close()
        self.assertEqual(len(re.findall(r"^left hand at \d+\.0 200\.0 -1\.5$", output, re.M)), 3, output)
        trace = (self.prefix / "zellc_log.txt").read_text()
        self.assertRegex(trace, r"ConnectionExports,\d+: ZellOpenConnection\(\) \.\.\.")
        self.assertRegex(trace, r"ConnectionExports,\d+: ZellOpenConnection\(\) return 0")


if __name__ == "__main__":
    unittest.main()
