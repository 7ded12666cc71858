"""A zelld process of its own for one test: its own directories, its own log, gone when the test ends."""

import json
import os
import pathlib
import shutil
import signal
import socket
import subprocess
import tempfile
import time

PROGRAM = os.environ["ZELLD"]
ZELLCTL = os.environ["ZELLCTL"]
PATIENCE = 60  # seconds; only a hanging server takes that long


def free_port():
    with socket.create_server(("127.0.0.1", 0)) as server:
        return server.getsockname()[1]


class Zelld:
    """Files for the bin directory and the configuration directory are given as {name: bytes or JSON value}."""

    def __init__(self, beside_program=None, settings=None, environment=None, output=None):
        self.directory = pathlib.Path(tempfile.mkdtemp(prefix="zelld-test-"))
        for folder, files in (("bin", beside_program), ("settings", settings)):
            (self.directory / folder).mkdir()
            for name, content in (files or {}).items():
                path = self.directory / folder / name
                path.parent.mkdir(parents=True, exist_ok=True)
                path.write_bytes(content if isinstance(content, bytes) else json.dumps(content).encode())
        (self.directory / "bin" / "zelld").symlink_to(PROGRAM)

        inherited = {k: v for k, v in os.environ.items() if not k.startswith(("LIBVESK_", "ZELL_"))}
        own = {"LIBVESK_CONFIG_DIR": self.directory / "settings", "LIBVESK_LOGDIR": self.directory}
        self.log_path = self.directory / "output"
        with self.log_path.open("wb") as log:
            self.process = subprocess.Popen(
                [self.directory / "bin" / "zelld"],
                env={**inherited, **own, **(environment or {})},
                stdout=log if output is None else output,
                stderr=subprocess.STDOUT,
            )

    def __enter__(self):
        return self

    def __exit__(self, *_):
        if self.process.poll() is None:
            self.process.kill()
            self.process.wait()
        shutil.rmtree(self.directory, ignore_errors=True)

    def log(self):
        return self.log_path.read_text(errors="replace")

    def wait_for(self, text, times=1):
        """Returns the log as soon as it holds the text so many times."""
        deadline = time.monotonic() + PATIENCE
        while self.log().count(text) < times:
            if self.process.poll() is not None and self.log().count(text) < times:
                raise AssertionError(f"zelld ended without writing {text!r}:\n{self.log()}")
            if time.monotonic() > deadline:
                raise AssertionError(f"zelld never wrote {text!r}:\n{self.log()}")
            time.sleep(0.02)
        return self.log()

    def wait(self):
        """The exit status once the process has ended by itself."""
        return self.process.wait(PATIENCE)

    def stop(self, number=signal.SIGTERM):
        self.process.send_signal(number)
        return self.wait()
