#include "server/control_server/TelemetryReceivers.h"

#include <limits>

namespace {

// What a peer, or the server's own thread, has not got rid of. Beyond it frames are left out.
constexpr size_t most_telemetry_waiting = 8 << 20;

// Prepared once: all receivers share its bytes, also while they wait to be written. Only on the endpoint's thread, since
// the library finds out the byte order at its first frame, without a lock.
ControlEndpoint::message_ptr prepared_message(websocketpp::frame::opcode::value opcode, std::string payload) {
  const size_t size = payload.size();
  const auto message = std::make_shared<ControlEndpoint::message_ptr::element_type>(nullptr, opcode, 0);
  message->get_raw_payload() = std::move(payload);
  message->set_header(websocketpp::frame::prepare_header(websocketpp::frame::basic_header(opcode, size, true, false),
                                                         websocketpp::frame::extended_header(size)));
  message->set_prepared(true);
  return message;
}

}  // namespace

void TelemetryReceivers::add(Receivers receivers, const connection_hdl& handle) {
  ControlPeerHandles& handles = handles_[index(receivers)];
  handles.insert(handle);
  counts_[index(receivers)] = handles.size();
}

void TelemetryReceivers::remove(const connection_hdl& handle) {
  for (size_t i = 0; i < handles_.size(); ++i) {
    handles_[i].erase(handle);
    counts_[i] = handles_[i].size();
  }
}

void TelemetryReceivers::send(Receivers receivers, websocketpp::frame::opcode::value opcode, std::string frame) {
  const size_t size = frame.size();
  if (posted_bytes_ + size > most_telemetry_waiting) return;
  posted_bytes_ += size;
  asio::post(endpoint_.get_io_service(), [this, receivers, opcode, size, frame = std::move(frame)]() mutable {
    posted_bytes_ -= size;
    deliver(receivers, prepared_message(opcode, std::move(frame)), most_telemetry_waiting);
  });
}

void TelemetryReceivers::send_to_all(std::string text) {
  asio::post(endpoint_.get_io_service(), [this, text = std::move(text)]() mutable {
    deliver(Receivers::All, prepared_message(websocketpp::frame::opcode::text, std::move(text)),
            std::numeric_limits<size_t>::max());
  });
}

void TelemetryReceivers::deliver(Receivers receivers, const Message& message, size_t most_waiting) {
  ControlPeerHandles closing;
  for (const connection_hdl& handle : handles_[index(receivers)]) {
    const ControlPeer peer = find_peer(endpoint_, handle);
    if (!peer || peer->get_buffered_amount() > most_waiting) continue;
    if (const auto error = peer->send(message)) {
      warn_unsent(error);
      closing.insert(handle);
    }
  }
  for (const connection_hdl& handle : closing) remove(handle);  // or every frame would warn until the peer has gone
}
