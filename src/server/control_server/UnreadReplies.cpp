#include "server/control_server/UnreadReplies.h"

#include <poll.h>

namespace {

constexpr size_t most_replies_waiting = 64 << 10;

// Whether the peer has taken what was sent to it; true as well when its connection is broken.
bool reads_replies(ControlEndpoint::connection_type& peer) {
  pollfd socket{peer.get_raw_socket().native_handle(), POLLOUT, 0};
  return peer.get_buffered_amount() <= most_replies_waiting && poll(&socket, 1, 0) != 0;
}

}  // namespace

void UnreadReplies::pause_unless_read(const ControlPeer& peer) {
  if (reads_replies(*peer) || !paused_.insert(peer->get_handle()).second) return;
  // Straight to the flag: the library's own call posts, and would leave a read under way beside the one that resumes.
  peer->handle_pause_reading();
  resume_once_read(peer);
}

// The wait holds the connection: with nothing to read or write, nobody else does. It ends when the connection does.
void UnreadReplies::resume_once_read(const ControlPeer& peer) {
  peer->get_raw_socket().async_wait(asio::socket_base::wait_write, [this, peer](const std::error_code&) {
    if (peer->get_state() != websocketpp::session::state::open) return;
    if (!reads_replies(*peer)) return resume_once_read(peer);
    forget(peer->get_handle());
    peer->handle_resume_reading();
  });
}
