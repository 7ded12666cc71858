// Where the client library looks for the server.
#pragma once

#include <cstdint>
#include <filesystem>
#include <string>

#include "foundation/json/JsonValue.h"

namespace zell {

struct ServerAddress {
  bool operator==(const ServerAddress&) const = default;

  // What client_config.json says, and above it what the application says. Either may be missing or no JSON object.
  static ServerAddress Read(const std::filesystem::path& client_config, const JsonValue& application_settings);

  // TCP is tried, otherwise the local socket.
  bool UsesTcp() const { return !host.empty() && base_port != -1; }

  // The ports from `first` up to, but without, `end`. Empty when the settings leave none.
  struct PortRange {
    int64_t size() const { return end > first ? end - first : 0; }
    int64_t first;
    int64_t end;
  };
  PortRange Ports() const;

  std::string host = "127.0.0.1";
  int32_t base_port = 12345;
  int32_t port_count = 10;
  std::string pipe_name = "Zell Tessaly";
  bool is_default_pipe = true;  // nobody has named the local socket
};

}  // namespace zell
