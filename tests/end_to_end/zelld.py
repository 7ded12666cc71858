"""A zelld process of its own for one test: its own directories, its own log, gone when the test ends."""

import contextlib
import json
import os
import pathlib
import random
import shutil
import signal
import socket
import subprocess
import tempfile
import time

PROGRAM = pathlib.Path(os.environ["ZELLD"])
ZELLCTL = os.environ["ZELLCTL"]
PATIENCE = 60  # seconds; only a hanging server takes that long


def free_port():
    """One that the system gives to no outgoing connection before the server listens there."""
    while True:
        with contextlib.suppress(OSError), socket.create_server(("127.0.0.1", random.randrange(10000, 32768))) as server:
            return server.getsockname()[1]


class Zelld:
    """Files for the bin directory and the configuration directory are given as {name: bytes or JSON value or the path
    of a file or directory elsewhere}. Without settings of its own it listens on free ports: port for applications,
    control_port for zellctl."""

    def __init__(self, beside_program=None, settings=None, environment=None, output=None):
        self.directory = pathlib.Path(tempfile.mkdtemp(prefix="zelld-test-"))
        self.port, self.control_port = free_port(), free_port()
        listening = {"zell_server_config": {"port": self.port, "num_ports": 1}}
        self._add_files("bin", {"zelld": PROGRAM, "ServerConfig.json": listening, **(beside_program or {})})
        control = {"broadcast_server_port": self.control_port}
        self._add_files("settings", {"hand_tracker_config.json": control, **(settings or {})})

        inherited = {k: v for k, v in os.environ.items() if not k.startswith(("LIBVESK_", "ZELL_"))}
        own = {"LIBVESK_CONFIG_DIR": self.directory / "settings", "LIBVESK_LOGDIR": self.directory}
        self.environment = {**inherited, **own, **(environment or {})}
        self.log_path = self.directory / "output"
        self.start(output)

    def _add_files(self, folder, files):
        for name, content in files.items():
            path = self.directory / folder / name
            path.parent.mkdir(parents=True, exist_ok=True)
            if isinstance(content, pathlib.Path):
                path.symlink_to(content)
            else:
                path.write_bytes(content if isinstance(content, bytes) else json.dumps(content).encode())

    def start(self, output=None):
        """Also again, after a stop: with the same files and ports and a new log."""
        with self.log_path.open("wb") as log:
            self.process = subprocess.Popen(
                [self.directory / "bin" / "zelld"],
                env=self.environment,
                stdout=log if output is None else output,
                stderr=subprocess.STDOUT,
            )

    def zellctl(self, *arguments, **options):
        """A zellctl process that talks to this server."""
        options = {"stdin": subprocess.PIPE, "stdout": subprocess.PIPE, **options}
        return subprocess.Popen([ZELLCTL, *map(str, arguments)], env=self.environment, text=True, **options)

    def __enter__(self):
        return self

    def __exit__(self, *_):
        self.kill()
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

    def wait_for_control_server(self):
        """Returns when it listens, which is a moment after the log says so."""
        self.wait_for("Running telemetry server on")
        deadline = time.monotonic() + PATIENCE
        while True:
            try:
                return socket.create_connection(("127.0.0.1", self.control_port)).close()
            except ConnectionRefusedError:
                if time.monotonic() > deadline:
                    raise
                time.sleep(0.02)

    def wait(self):
        """The exit status once the process has ended by itself."""
        return self.process.wait(PATIENCE)

    def kill(self):
        self.process.kill()  # does nothing to a process that was waited for
        self.process.wait()

    def stop(self, number=signal.SIGTERM):
        self.process.send_signal(number)
        return self.wait()
