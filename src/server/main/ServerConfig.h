// Where the server listens for client applications.
#pragma once

#include <cstdint>
#include <string>

#include "foundation/json/JsonValue.h"
#include "foundation/system/Version.h"

namespace zell {

struct ServerConfig {
  std::string ip_address = default_server_address;
  uint16_t port = 12345;    // the first that is tried
  uint16_t num_ports = 10;  // how many are tried
  std::string pipe_name;    // path of the local socket; empty for the usual one

  // Takes what the "zell_server_config" of ServerConfig.json holds and leaves everything else.
  void Apply(const JsonValue& document);
};

}  // namespace zell
