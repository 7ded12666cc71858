/*
 * Builds the server's address in layers: defaults, then the configuration file, then the
 * application's settings. A key that is absent leaves the value of the layer below.
 */
#include "client/transport/ServerAddress.h"

#include <algorithm>
#include <fstream>

namespace zell {

namespace {

void apply(const JsonValue& settings, ServerAddress& address) {
  if (const JsonValue* host = settings.Find("tracking_server_ip")) address.host = host->AsString();
  if (const JsonValue* port = settings.Find("tracking_server_port")) address.base_port = port->AsInt32();
  if (const JsonValue* name = settings.Find("tracking_server_pipe_name")) {
    address.pipe_name = name->AsString();
    address.is_default_pipe = false;
  }
}

}  // namespace

ServerAddress ServerAddress::Read(const std::filesystem::path& client_config, const JsonValue& application_settings) {
  ServerAddress address;
  std::ifstream file(client_config);
  JsonValue file_settings;
  JsonValue::Read(file, file_settings);
  apply(file_settings, address);
  // Read from the file alone; the application's settings can't change the number of ports.
  if (const JsonValue* count = file_settings.Find("tracking_server_num_ports")) address.port_count = count->AsInt32();
  apply(application_settings, address);
  return address;
}

ServerAddress::PortRange ServerAddress::Ports() const {
  constexpr int64_t kFirst = 1, kEnd = 65536;
  // Widened to 64 bits so that the sum can't overflow. Base 65530 with 10 ports is cut to the end
  // 65536, which leaves the six ports 65530 to 65535.
  return {std::max<int64_t>(base_port, kFirst), std::min<int64_t>(int64_t{base_port} + port_count, kEnd)};
}

}  // namespace zell
