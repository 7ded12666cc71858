"""A whole conversation with a server of one device; argument: its port."""
import sys

from plain_application import Application, Fields, device_of, image_of

application = Application(int(sys.argv[1]))
answer = application.authenticate()
assert answer[2] == 0 and answer.sub(300)[1] == 1
assert answer.sub(300)[8] == b"3.1.0"
heartbeat = answer.sub(300, 18)
assert heartbeat.sub(2)[1] == 4711 and heartbeat[1] > 1_600_000_000_000_000

device = device_of(application.find(409))
assert device["serial"] == "LP42" and device["baseline"] == 64 and device["translation"] == [10, 20, 30]
kind, calibration = device["calibration"]
assert kind == 3 and calibration
assert device["size"] == (640, 480) and device["extrinsics"] == [[0, 0, 0], [10, 20, 30]]
assert application.find(306)[306] == 0

application.request(206, (230, 2), (231, 4), serial="LP42")
policy = application.find(306)
assert policy[306] == 2 and policy.serial == "LP42"
application.request(230, (232, "low_resource"), (232, "outdoor"), serial="LP42")
application.request(231, (233, b"\x0d\x00\x00\x00\x3f\x15\x00\x00\x80\x3e"))
application.request(219, (219, 2))
application.request(229, (229, "LP42"))

frame = application.find(400)
assert frame.serial == "LP42"
hands = frame.sub(400)
assert (hands[1], hands[2], hands[7], hands[34], hands[39]) == (9, 5678, 1234, 90, 115)
assert len(hands.all(3)) == 2 and len(hands.all(4)) == 10
assert hands.sub(3, 4, 1).numbers() == [1, 2, 3]
assert Fields(hands.all(4)[4]).sub(20).numbers() == [7, 8, 9]

image = image_of(application.find("image"))
assert image["serial"] == "LP42" and image["frame"] == 1 << 33
assert image["images"] == [((640, 480), bytes([value]) * 640 * 480, 5678) for value in (10, 20)]

application.request(201, (201, b"\x08\x07"))
assert application.find(315).sub(315, 2)[1] == 7
