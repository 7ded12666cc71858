#include "server/main/ServerConfig.h"

#include <algorithm>
#include <limits>

#include "foundation/json/FromString.h"

namespace zell {

namespace {

// Numbers keep their low 16 bits, texts saturate.
uint16_t to_port(const JsonValue& value) {
  if (!value.IsString()) return static_cast<uint16_t>(value.AsUInt32());
  return static_cast<uint16_t>(
      std::clamp<int>(from_string<int>(value.AsString()), 0, std::numeric_limits<uint16_t>::max()));
}

}  // namespace

void ServerConfig::Apply(const JsonValue& document) {
  const JsonValue settings = document.Get("zell_server_config");
  if (const auto* value = settings.Find("ip_address")) ip_address = value->AsString();
  if (const auto* value = settings.Find("port")) port = to_port(*value);
  if (const auto* value = settings.Find("num_ports")) num_ports = to_port(*value);
  if (const auto* value = settings.Find("pipe_name")) pipe_name = value->AsString();
}

}  // namespace zell
