"""An application of its own for one test: hand_client with the client library, pointed at one server."""

import json
import os
import pathlib
import queue
import signal
import subprocess
import threading
import time

from zelld import PATIENCE

BUILD = pathlib.Path(os.environ["ZELL_BUILD"])
DEVICE_CENTER, PRIMARY_CAMERA = 0, 1


class Application:
    """Needs a Zelld, whose directory it shares: there the library finds the settings that lead to the server."""

    def __init__(self, server, origin=DEVICE_CENTER):
        libraries = server.directory / "lib"
        if not libraries.exists():
            libraries.mkdir()
            (libraries / "libZellC.so.6").symlink_to(BUILD / "lib" / "libZellC.so.6")
            settings = {"tracking_server_port": server.port, "tracking_server_num_ports": 1}
            (server.directory / "bin" / "client_config.json").write_text(json.dumps(settings))
        self.process = subprocess.Popen(
            [os.environ["HAND_CLIENT"], str(origin)],
            env={**os.environ, "LD_LIBRARY_PATH": str(libraries), "LIBVESK_LOGDIR": str(server.directory)},
            stdout=subprocess.PIPE,
            text=True,
        )
        self.events = queue.SimpleQueue()
        self.reader = threading.Thread(target=self._read)
        self.reader.start()

    def _read(self):
        for line in self.process.stdout:
            self.events.put(json.loads(line))

    def __enter__(self):
        return self

    def __exit__(self, *_):
        self.kill()

    def next(self, event, accept=lambda _: True):
        """The next event of this kind that is accepted; the ones before it are forgotten."""
        deadline = time.monotonic() + PATIENCE
        while True:
            try:
                found = self.events.get(timeout=max(0, deadline - time.monotonic()))
            except queue.Empty:
                raise AssertionError(f"No {event} came to the application") from None
            if found["event"] == event and accept(found):
                return found

    def next_hands(self):
        """The next frame that shows hands."""
        return self.next("frame", lambda frame: frame["hands"])

    def forget(self):
        """Drops what has come but was not asked for."""
        self.events = queue.SimpleQueue()

    def kill(self):
        self.process.kill()
        self._finish()

    def stop(self):
        """Ends it in order and returns its exit status."""
        self.process.send_signal(signal.SIGTERM)
        return self._finish()

    def _finish(self):
        status = self.process.wait(PATIENCE)
        self.reader.join()
        self.process.stdout.close()
        return status
