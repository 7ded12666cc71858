// What the transports over TCP and over a Unix-domain socket have in common.
#pragma once

#include <atomic>
#include <memory>

#include "client/transport/IPCEndPointImpl.h"
#include "wire/net/AsioContext.h"

namespace zell::glue {

// Each connect() after a close() or a lost connection makes a new link: a socket connection and an endpoint. On the I/O
// thread the link repeats failed attempts and hands the endpoint of an established connection to the connect callback.
// A lost connection is left to the session to report.
//
// All transports of an application's connection share one I/O thread: ten threads that wake 200 times a second each
// would cost a computer without a server more than the attempts themselves.
class AsioIPCClient : public IPCClient,
                      public std::enable_shared_from_this<AsioIPCClient>,
                      private vek::net::ConnectStatusListener {
 public:
  ~AsioIPCClient() override { AsioIPCClient::close(); }

  bool connect() override;
  bool close() override;
  bool isConnected() const override { return connected_; }
  void setConnectCallback(const ConnectCallback& callback) override { callback_ = callback; }

 protected:
  explicit AsioIPCClient(std::shared_ptr<vek::net::AsioContext> context) : context_(std::move(context)) {}

  // Where to connect to.
  struct Target {
    std::shared_ptr<vek::net::Connection> connection;
    std::function<void()> start;  // one attempt, on the I/O thread
  };
  virtual Target makeTarget(const std::shared_ptr<vek::net::AsioContext>& context) = 0;

 private:
  struct Link;

  void onConnected(const std::shared_ptr<vek::net::Connection>& connection) override;
  void onConnectFailed(const std::shared_ptr<vek::net::Connection>& connection) override;
  void onDisconnected(const std::weak_ptr<vek::net::Connection>& connection) override;

  const std::shared_ptr<vek::net::AsioContext> context_;
  std::atomic<bool> connected_{false};  // changed on the I/O thread
  ConnectCallback callback_;            // used there
  std::shared_ptr<Link> link_;          // changed there, while the caller of connect() or close() waits
  bool established_ = false;            // I/O thread only
};

}  // namespace zell::glue
