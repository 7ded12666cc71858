// A listening server, whatever its transport.
#pragma once

#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "wire/net/ConnectStatusListener.h"
#include "wire/net/ListenerList.h"
#include "wire/net/ServerListener.h"

namespace vek::net {

class Connection;

// Keeps every accepted connection alive while it is open and tells its listeners of each one's beginning and end.
// Always owned by a std::shared_ptr.
//
// Any thread may call. All work is done on the I/O thread, one thing at a time, so nothing here needs a lock. Listeners
// are not owned: once removeListener has returned on another thread, the listener may be destroyed; inside a callback
// it must outlive the notifications already queued.
class Server : public std::enable_shared_from_this<Server> {
 public:
  virtual ~Server() = default;
  Server(const Server&) = delete;
  Server& operator=(const Server&) = delete;

  bool addListener(ServerListener* listener);     // false when it was added before
  bool removeListener(ServerListener* listener);  // false when it was not there

  void start();  // throws std::system_error when it cannot listen
  void stop();   // returns with every connection closed, newest first; the listeners hear of it afterwards

  virtual std::string getAddress() const = 0;  // as its clients see it, in the form of Connection::getAddress

 protected:
  Server() = default;

  // The transport's part, called on the I/O thread. A transport also stops the server in its destructor.
  virtual void doStart() = 0;
  virtual void doStop() = 0;

  virtual void post(std::function<void()> task) = 0;                  // queues it on the I/O thread
  virtual void runOnIoThread(const std::function<void()>& task) = 0;  // and returns when it has run

  void onConnected(const std::shared_ptr<Connection>& connection);  // a connection was accepted

 private:
  // Hears of the end of each connection.
  class Listener : public ConnectStatusListener {
   public:
    explicit Listener(Server& server) : server_(server) {}
    void onDisconnected(const std::weak_ptr<Connection>& connection) override;

   private:
    Server& server_;
  };

  void introduce(const std::shared_ptr<Connection>& connection, const std::vector<ServerListener*>& listeners);
  void onDisconnected(const std::shared_ptr<Connection>& connection);

  bool running_ = false;
  ListenerList<ServerListener> listeners_;
  std::vector<std::shared_ptr<Connection>> connections_;  // in the order they were accepted
  Listener listener_{*this};
};

}  // namespace vek::net
