// An application for tests: tells each event that it polls as a line of JSON, until SIGTERM.
//
//   hand_client ORIGIN    an eZellCoordinateOrigin
#include <fmt/format.h>
#include <fmt/ranges.h>

#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <string>
#include <vector>

#include "ZellC.h"

namespace {

// Written by the signal handler and read by the loop in main; volatile sig_atomic_t is a type that
// a handler may portably assign to.
volatile std::sig_atomic_t ended = 0;

// Type 0 is the left hand and any other value the right one. Doubled braces in the format print as
// single ones.
std::string describe(const ZellHand& hand) {
  const ZellVector palm = hand.palm.position;
  return fmt::format(R"({{"id": {}, "side": "{}", "palm": [{}, {}, {}]}})", hand.id, hand.type == 0 ? "left" : "right",
                     palm.x, palm.y, palm.z);
}

std::string describe(const ZellTrackingEvent& frame) {
  std::vector<std::string> hands;
  for (uint32_t i = 0; i < frame.hand_count; ++i) hands.push_back(describe(frame.hands[i]));
  const int64_t id = frame.frame_id, time = frame.timestamp;
  return fmt::format(R"({{"event": "frame", "id": {}, "time": {}, "hands": [{}]}})", id, time, fmt::join(hands, ", "));
}

// Picks the words by the message type and hands frames on to the overload above, which describes
// its hands in turn. A type without a case is told by its number, so that no polled event goes
// unseen.
std::string describe(const ZellConnectionMessage& message) {
  switch (message.type) {
    case eZellEventType_Connection:
      return R"({"event": "connected"})";
    case eZellEventType_ConnectionLost:
      return R"({"event": "lost"})";
    case eZellEventType_Device:
      return R"({"event": "device"})";
    case eZellEventType_DeviceFailure:
      return R"({"event": "device gone"})";
    case eZellEventType_Tracking:
      // The payload may be read as a frame only because the type was checked first.
      return describe(*static_cast<const ZellTrackingEvent*>(message.payload));
    default:
      return fmt::format(R"({{"event": {}}})", message.type);
  }
}

}  // namespace

int main(int count, char** arguments) {
  // The exit status is 2 for a wrong number of arguments, 1 if the connection can't be created or
  // opened, and 0 after SIGTERM.
  if (count != 2) return 2;
  // Set before connecting, so that a SIGTERM that comes early still leads to an orderly end.
  std::signal(SIGTERM, [](int) { ended = 1; });
  ZellConnectionConfig config{};
  config.size = sizeof config;
  config.coordinate_origin = static_cast<uint32_t>(std::atoi(arguments[1]));
  ZellConnectionHandle connection;
  if (ZellCreateConnection(&config, &connection) != eZellResult_Success) return 1;
  if (ZellOpenConnection(connection) != eZellResult_Success) return 1;

  ZellConnectionMessage message;
  while (!ended) {
    // Whatever is not a success, such as a timeout, goes back to the check of the flag, so SIGTERM
    // is noticed while no events come.
    if (ZellPollConnection(connection, 100, &message) != eZellResult_Success) continue;
    fmt::print("{}\n", describe(message));
    // Output to a pipe is buffered in blocks; without the flush a waiting test would get its lines
    // late.
    std::fflush(stdout);
  }
  ZellDestroyConnection(connection);
}
