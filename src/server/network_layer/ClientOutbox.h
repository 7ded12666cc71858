// The way out to one client.
#pragma once

#include <chrono>
#include <cstdint>
#include <memory>
#include <span>

#include "wire/net/Connection.h"

namespace zell {

// Never waits for the client: what the client doesn't take at once stays queued on its connection. A client that takes
// nothing for two seconds, or falls too far behind, is disconnected. Used on the network layer's thread only.
class ClientOutbox {
 public:
  explicit ClientOutbox(std::shared_ptr<vek::net::Connection> connection) : connection_(std::move(connection)) {}

  // While the client is behind, it is better off without what is only of use now.
  bool is_behind();
  // False when the client is gone, or has just been given up.
  bool send(std::span<const vek::net::SharedFrame> frames);

 private:
  using Clock = std::chrono::steady_clock;
  static constexpr auto kPatience = std::chrono::seconds(2);
  static constexpr size_t kBehind = 4 << 20;  // bytes that wait
  static constexpr size_t kLargestBacklog = 16 << 20;

  size_t check_progress();  // returns the bytes that wait

  const std::shared_ptr<vek::net::Connection> connection_;
  uint64_t handed_over_ = 0;  // bytes, since the beginning
  uint64_t taken_ = 0;        // of these, when last looked at
  Clock::time_point last_progress_ = Clock::now();
};

}  // namespace zell
