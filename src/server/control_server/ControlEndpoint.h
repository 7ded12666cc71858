// The websocket library as the control server uses it. It is no valid C++20: sources that include this are C++17.
#pragma once

#include <memory>
#include <set>
#include <websocketpp/config/asio_no_tls.hpp>
#include <websocketpp/server.hpp>

#include "foundation/log/Logger.h"

struct ControlEndpointSettings : websocketpp::config::asio {
  static const size_t connection_read_buffer_size = 2048;  // every connection has one, also while it is idle
};
using ControlEndpoint = websocketpp::server<ControlEndpointSettings>;
using ControlPeer = ControlEndpoint::connection_ptr;

using websocketpp::connection_hdl;
using ControlPeerHandles = std::set<connection_hdl, std::owner_less<connection_hdl>>;

// Null when the connection has gone.
inline ControlPeer find_peer(ControlEndpoint& endpoint, const connection_hdl& handle) {
  websocketpp::lib::error_code gone;
  return endpoint.get_con_from_hdl(handle, gone);
}

inline void warn_unsent(const websocketpp::lib::error_code& error) {
  ZELL_LOG(console, warning, "Error returned when sending data: {}:{}", error.category().name(), error.value());
}
