#include "server/control_server/Origin.h"

#include <asio/ip/address_v4.hpp>

#include "foundation/json/LowerCase.h"

namespace {

bool is_loopback_host(const std::string& host) {
  if (host == "localhost" || host == "[::1]") return true;
  std::error_code error;
  return asio::ip::make_address_v4(host, error).is_loopback() && !error;
}

}  // namespace

bool is_local_origin(const std::string& origin) {
  if (origin.empty() || origin.rfind("file://", 0) == 0) return true;
  const size_t scheme_end = origin.find("://");
  if (scheme_end == std::string::npos) return false;

  std::string host = zell::lower_case(origin.substr(scheme_end + 3));
  const size_t colon = host.find(':', host.rfind(']') == std::string::npos ? 0 : host.rfind(']'));
  if (colon != std::string::npos) {
    if (host.find_first_not_of("0123456789", colon + 1) != std::string::npos) return false;
    host.resize(colon);
  }
  return is_loopback_host(host);
}
