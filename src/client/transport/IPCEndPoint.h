// The session's end of the way to the server.
#pragma once

#include <chrono>
#include <cstddef>
#include <cstdint>
#include <vector>

namespace zell::glue {

enum class ReceivedKind : int32_t {
  kNone = 0,       // nothing has arrived
  kProtocol = 1,   // one serialized protocol message
  kImagePart = 2,  // one part of an image message
};

// What is known of the oldest message received before it is taken.
struct MessageHeader {
  ReceivedKind kind = ReceivedKind::kNone;
  uint64_t length = 0;
  bool final = false;       // the last part of an image message
  int64_t clock_stamp = 0;  // ZellClockNow when it arrived
};

// Any thread sends; one thread at a time waits and receives.
class IPCEndPoint {
 public:
  virtual ~IPCEndPoint() = default;

  virtual bool send(const void* data, size_t size) = 0;  // one protocol message; false when disconnected
  virtual bool close() = 0;                              // false when that had been done before
  virtual bool isDisconnected() const = 0;

  // The message stays queued until receive() takes it. Returns early when the connection is lost.
  virtual MessageHeader waitForMessage(std::chrono::steady_clock::time_point deadline) = 0;
  virtual void receive(std::vector<uint8_t>& message) = 0;  // leaves the vector alone when nothing is queued
  // When the receiver has fallen behind: drops the images and the messages of 2 seconds ago that stand before the next
  // fresh protocol message.
  virtual void dropStaleMessages() = 0;
};

}  // namespace zell::glue
