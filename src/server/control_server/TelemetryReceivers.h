#pragma once

#include <array>
#include <atomic>
#include <string>

#include "server/control_server/ControlEndpoint.h"
#include "server/control_server/ControlSession.h"

// Who receives which telemetry, and its way there. The sets belong to the thread that runs the endpoint; senders on
// other threads read their sizes and post.
class TelemetryReceivers {
 public:
  explicit TelemetryReceivers(ControlEndpoint& endpoint) : endpoint_(endpoint) {}

  void add(Receivers receivers, const connection_hdl& handle);
  void remove(const connection_hdl& handle);  // from all sets

  // On any thread.
  bool has(Receivers receivers) const { return counts_[index(receivers)] != 0; }
  // Peers and a server that are behind miss the frame.
  void send(Receivers receivers, websocketpp::frame::opcode::value opcode, std::string frame);
  void send_to_all(std::string text);  // misses nobody

 private:
  using Message = ControlEndpoint::message_ptr;

  static size_t index(Receivers receivers) { return static_cast<size_t>(receivers); }
  void deliver(Receivers receivers, const Message& message, size_t most_waiting);

  ControlEndpoint& endpoint_;
  std::array<ControlPeerHandles, 4> handles_;  // by Receivers
  std::array<std::atomic<size_t>, 4> counts_{};
  std::atomic<size_t> posted_bytes_{0};  // on their way to the endpoint's thread
};
