// An application's connection, which outlives the sessions with the server.
#pragma once

#include <memory>

#include "client/ZellSession.h"
#include "foundation/json/JsonValue.h"

namespace zell {

class ZellConnection : public std::enable_shared_from_this<ZellConnection> {
 public:
  ZellConnection(const JsonValue& server_settings, uint32_t flags, uint32_t coordinate_origin);
  ~ZellConnection();

  uint32_t flags() const { return flags_; }  // bits as eZellConnectionFlag_MultiDeviceAware
  uint32_t coordinate_origin() const { return coordinate_origin_; }

  std::shared_ptr<ZellSession> GetSession() const;      // empty while there is none
  std::shared_ptr<ZellSession> RequireSession() const;  // throws eZellResult_NotConnected instead

 private:
  const uint32_t flags_;
  const uint32_t coordinate_origin_;
};

}  // namespace zell

// What the application's handle points to.
struct ZellConnectionBox {
  const std::shared_ptr<zell::ZellConnection> connection;
};
