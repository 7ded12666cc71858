"""Talks to a server with plain sockets; argument: a port of this machine or a socket path."""
import socket
import sys

target = sys.argv[1]
if target.isdigit():
    peer = socket.create_connection(("127.0.0.1", int(target)), timeout=60)
else:
    peer = socket.socket(socket.AF_UNIX)
    peer.settimeout(60)
    peer.connect(target)


def expect(wanted):
    received = b""
    while len(received) < len(wanted):
        piece = peer.recv(len(wanted) - len(received))
        assert piece, received
        received += piece
    assert received == wanted, received


# A message of type 1, cut in the middle of its header.
peer.sendall(b"\x01\x01\x00")
peer.sendall(b"\x00\x05\x00\x00\x00hello")
# Request 5 of type 1 is echoed; request 127 of type 300 has nobody to answer it.
peer.sendall(b"\x01\x01\x00\x05\x04\x00\x00\x00ping" b"\x01\x2c\x01\x7f\x00\x00\x00\x00")
expect(b"\x01\xff\xff\x85\x04\x00\x00\x00ping")
expect(b"\x01\xff\xff\xff\x00\x00\x00\x00")
# The server answers a message of type 9 with two messages and its first request.
peer.sendall(b"\x01\x09\x00\x00\x00\x00\x00\x00")
expect(b"\x01\x04\x00\x00\x00\x00\x00\x00")
expect(b"\x01\x02\x00\x00\x2c\x01\x00\x00" + b"z" * 300)
expect(b"\x01\x01\x00\x01\x04\x00\x00\x00who?")
peer.sendall(b"\x01\xff\xff\x81\x08\x00\x00\x00it is me")
