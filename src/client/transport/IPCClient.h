// A way to the server that may or may not lead there.
#pragma once

#include <functional>
#include <memory>

#include "client/transport/IPCEndPoint.h"

namespace zell::glue {

// The connection object makes one for each place where the server may listen. One thread at a time calls it.
class IPCClient {
 public:
  // Called on the I/O thread with each established connection. An exception closes that connection.
  using ConnectCallback = std::function<void(std::shared_ptr<IPCEndPoint>)>;

  virtual ~IPCClient() = default;

  // Begins to connect; failed attempts are repeated until close(). True once an attempt is under way.
  virtual bool connect() = 0;
  // Ends the connection and all attempts; connect() begins anew. When it returns, no callback runs any more. False when
  // there was nothing to close. Never call it on the I/O thread.
  virtual bool close() = 0;
  // Also true while an attempt is under way, but no longer once an established connection is lost.
  virtual bool isConnected() const = 0;
  virtual void setConnectCallback(const ConnectCallback& callback) = 0;  // before connect()
};

}  // namespace zell::glue
