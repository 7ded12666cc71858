"""A client of the control channel that shares no code with the server."""

import socket
import struct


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
        text_frame = 0x81  # binary ones show every peer the tracked hands
        while True:
            kind, length = self.stream.read(2)
            if length == 126:
                (length,) = struct.unpack(">H", self.stream.read(2))
            payload = self.stream.read(length)
            if kind == text_frame:
                return payload.decode()
