#!/usr/bin/env python3
"""Writes a resource package without any code of the system: write_package.py FILE KEY_TEXT

The four payloads cover all ways of storing one. AES comes from the openssl program.
"""
import hashlib
import struct
import subprocess
import sys
import zlib


def varint(value):
    value &= 2**64 - 1
    out = bytearray()
    while value >= 0x80:
        out.append(value & 0x7F | 0x80)
        value >>= 7
    out.append(value)
    return bytes(out)


def string(text):
    data = text.encode() if isinstance(text, str) else text
    return struct.pack("<I", len(data)) + data


def encrypt(data, key_text):
    key = hashlib.sha1(key_text.encode()).digest().ljust(32, b"\0")
    command = ["openssl", "enc", "-aes-256-cfb", "-nosalt", "-K", key.hex(), "-iv", "00" * 16]
    return subprocess.run(command, input=data, capture_output=True, check=True).stdout


def record(name, kind, version, properties, size, compression, encryption):
    major, minor, patch, suffix, build = version
    out = string(name) + string(kind)
    out += b"".join(varint(number) for number in (major, minor, patch, build)) + string(suffix)
    out += struct.pack("<I", len(properties))
    out += b"".join(string(key) + string(properties[key]) for key in sorted(properties))
    out += varint(size) + varint(0)
    out += varint(2 << 3 | 2) + varint(1) + varint(encryption)
    out += varint(1 << 3 | 2) + varint(1) + varint(compression)
    return out


def main():
    path, key_text = sys.argv[1:]
    text = b"The quick brown fox jumps over the lazy dog. " * 300
    resources = [
        ("plain", "text", (1, 2, 3, "", 0), {}, 0, 0),
        ("packed", "text", (0, 0, 0, "", 0), {"b": "2", "a": ""}, 1, 0),
        ("secret", "text", (1, 0, 0, "beta", 7), {"note": "\u00e9"}, 0, 1),
        ("both", "text", (-1, 300, 70000, "", 0), {}, 1, 1),
        ("empty", "text", (1, 0, 0, "", 0), {}, 0, 0),
    ]
    records, payloads = [], []
    for name, kind, version, properties, compression, encryption in resources:
        payload = b"" if name == "empty" else name.encode() + b": " + text
        payload = zlib.compress(payload) if compression else payload
        payload = encrypt(payload, key_text) if encryption else payload
        payloads.append(payload)
        records.append(record(name, kind, version, properties, len(payload), compression, encryption))

    header = string(b"\x89QTD\r\n\x1a") + struct.pack("<I", len(records) | 0x80000000)
    header += b"".join(varint(len(data)) + data for data in records)
    body = varint(len(header)) + header + b"".join(payloads)
    with open(path, "wb") as file:
        file.write(b"\x0a" + varint(len(body)) + body)


main()
