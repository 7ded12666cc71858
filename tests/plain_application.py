"""An application written from the description of the bytes alone: no protobuf, no FlatBuffers, no code of the server."""
import collections
import json
import socket
import struct


def varint(number):
    out = bytearray()
    while number > 127:
        out.append(number & 127 | 128)
        number >>= 7
    return bytes(out) + bytes([number])


def encode(*fields):
    """Each field is (number, value): an int, a float, a text or the bytes of a message."""
    out = b""
    for number, value in fields:
        if isinstance(value, int):
            out += varint(number << 3) + varint(value & (1 << 64) - 1)
        elif isinstance(value, float):
            out += varint(number << 3 | 5) + struct.pack("<f", value)
        else:
            value = value.encode() if isinstance(value, str) else value
            out += varint(number << 3 | 2) + varint(len(value)) + value
    return out


class Fields:
    """A received message: message[7] is its first field 7, message.all(7) the list, message.sub(4, 400) goes deeper."""

    def __init__(self, data):
        self.values = {}
        at = 0

        def read_varint():
            nonlocal at
            number = shift = 0
            while True:
                number |= (data[at] & 127) << shift
                shift += 7
                at += 1
                if data[at - 1] < 128:
                    return number

        while at < len(data):
            key = read_varint()
            if key & 7 == 0:
                value = read_varint()
                value -= (value >> 63) << 64
            else:
                size = {1: 8, 2: None, 5: 4}[key & 7] or read_varint()
                value = data[at : at + size]
                assert len(value) == size
                at += size
                if key & 7 != 2:
                    value = struct.unpack("<f" if size == 4 else "<d", value)[0]
            self.values.setdefault(key >> 3, []).append(value)

    def __contains__(self, number):
        return number in self.values

    def __getitem__(self, number):
        return self.values[number][0]

    def all(self, number):
        return self.values.get(number, [])

    def sub(self, *numbers):
        message = self
        for number in numbers:
            message = Fields(message[number])
        return message

    def numbers(self, count=3):
        return [self[number] for number in range(1, count + 1)]


class Table:
    """A table of a FlatBuffers buffer."""

    def __init__(self, data, at=None):
        self.data = data
        self.at = struct.unpack_from("<I", data)[0] if at is None else at

    def position(self, field):
        vtable = self.at - struct.unpack_from("<i", self.data, self.at)[0]
        size = struct.unpack_from("<H", self.data, vtable)[0]
        offset = struct.unpack_from("<H", self.data, vtable + 4 + 2 * field)[0] if 4 + 2 * field < size else 0
        return self.at + offset if offset else None

    def scalar(self, field, kind, default=0):
        position = self.position(field)
        return default if position is None else struct.unpack_from("<" + kind, self.data, position)[0]

    def follow(self, position):
        return position + struct.unpack_from("<I", self.data, position)[0]

    def table(self, field):
        return Table(self.data, self.follow(self.position(field)))

    def tables(self, field):
        vector = self.follow(self.position(field))
        count = struct.unpack_from("<I", self.data, vector)[0]
        return [Table(self.data, self.follow(vector + 4 + 4 * index)) for index in range(count)]

    def text(self, field):
        start = self.follow(self.position(field))
        return self.data[start + 4 : start + 4 + struct.unpack_from("<I", self.data, start)[0]].decode()


class Application:
    REQUEST, RESPONSE, EVENT = 100, 101, 102

    def __init__(self, port):
        self.socket = socket.create_connection(("127.0.0.1", port), timeout=60)
        self.stream = self.socket.makefile("rb")
        self.seen = collections.Counter()  # messages by type; "image" for a whole image

    def close(self):
        self.stream.close()
        self.socket.close()

    def request(self, kind, *fields, serial=None):
        envelope = [(1, self.REQUEST), (2, encode((1, kind), *fields))]
        if serial:
            envelope.append((5, serial))
        payload = encode(*envelope)
        self.socket.sendall(struct.pack("<BHBI", 1, 1, 0, len(payload)) + payload)

    def frame(self):
        version, kind, identifier, size = struct.unpack("<BHBI", self.stream.read(8))
        assert (version, identifier) == (1, 0)
        return kind, self.stream.read(size)

    def next(self):
        """The next message, as its request, response or event. Images come as the list of their parts."""
        kind, payload = self.frame()
        if kind != 1:
            parts = [payload]
            while kind == 2:
                kind, payload = self.frame()
                parts.append(payload)
            assert kind == 4 and self.frame() == (4, b"")
            self.seen["image"] += 1
            return parts
        envelope = Fields(payload)
        content = envelope.sub(3 if envelope[1] == self.RESPONSE else 4)
        self.seen[content[1]] += 1
        content.serial = envelope[5].decode() if 5 in envelope else None
        return content

    def find(self, kind):
        """The next message of that type, or the next "image"; others are passed over."""
        while True:
            before = self.seen[kind]
            message = self.next()
            if self.seen[kind] > before:
                return message

    def authenticate(self, version="3.1.0", capabilities=1, origin=0):
        self.request(
            200,
            (200, encode((7, "Python"), (8, version), (9, "1.0"), (11, capabilities), (12, encode((1, 4711))), (14, origin))),
        )
        return self.find(300)


def device_of(device_list):
    """The first device of a list, as the application would describe it."""
    device = device_list.sub(406, 1)
    found = {
        "serial": device[2].decode(),
        "baseline": device[20],
        "cameras": device[23],
        "translation": device.sub(6).numbers(),
    }
    if 24 in device:
        calibration = device.sub(24)
        found["calibration"] = (calibration[2], json.loads(calibration[3]))
        found["size"] = (device[25], device[26])
        found["extrinsics"] = [Fields(camera).sub(1).numbers() for camera in device.sub(28).all(1)]
    return found


def image_of(parts):
    """What a whole image message shows."""
    header, *pixels_and_tables, description = parts
    words = struct.unpack(f"<{len(header) // 4}I", header)
    assert words[:2] == (0x73A94127, len(header) - 8 | 1 << 16)
    message = Table(description)
    assert message.scalar(0, "H") == 102 and message.table(3).scalar(0, "H") == 419
    frame = message.table(3).table(7)
    images = []
    for image in frame.tables(1):
        pixels = parts[image.scalar(9, "B")]
        properties = image.table(2)
        size = (properties.scalar(1, "I"), properties.scalar(2, "I"))
        assert len(pixels) == size[0] * size[1] * properties.scalar(3, "I", 1)
        images.append((size, pixels, image.scalar(8, "Q")))
    assert [len(table) for table in pixels_and_tables[2:]] == [32768, 32768]
    return {"serial": message.text(4), "frame": frame.scalar(0, "Q"), "images": images}
