#include "server/control_server/PingAnswers.h"

void PingAnswers::answer(const connection_hdl& handle, const std::string& ping) {
  if (!unanswered_.insert_or_assign(handle, ping).second) return;
  asio::post(endpoint_.get_io_service(), [this, handle] {
    const auto last = unanswered_.extract(handle);
    websocketpp::lib::error_code closed;
    if (const ControlPeer peer = find_peer(endpoint_, handle)) peer->pong(last.mapped(), closed);
  });
}
