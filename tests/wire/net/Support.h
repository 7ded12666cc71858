// Servers, clients and raw peers for the tests of connections.
#pragma once

#include <gtest/gtest.h>
#include <unistd.h>

#include <asio/read.hpp>
#include <asio/write.hpp>
#include <condition_variable>
#include <filesystem>
#include <string>

#include "tests/Sanitized.h"
#include "wire/net/LocalAsioServer.h"
#include "wire/net/TCPAsioServer.h"

namespace vek::net {

using namespace std::chrono_literals;

// Far longer than anything takes: it only ends a test that hangs.
constexpr auto kPatience = 60s;

// Asks the condition at least once and then about every millisecond, on the calling thread and
// without a lock; a condition on shared state has to lock for itself, as in Host::client.
template <class Condition>
bool eventually(Condition condition) {
  const auto deadline = std::chrono::steady_clock::now() + kPatience;
  while (!condition()) {
    if (std::chrono::steady_clock::now() > deadline) return false;
    std::this_thread::sleep_for(1ms);
  }
  return true;
}

// Only borrows the characters. A temporary such as view(std::to_string(i)) lasts until the end of
// the full expression, so the callee may not keep the view beyond its return.
inline DataView view(std::string_view text) {
  return {text.data(), text.size()};
}
inline std::string text(const DataView& view) {
  return {reinterpret_cast<const char*>(view.data), view.size};
}

// What several threads see happen, in order.
class Log {
 public:
  void add(std::string line) {
    std::lock_guard lock(mutex_);
    lines_.push_back(std::move(line));
    // Notifies while still holding the lock, so a waiter cannot return and destroy the log before
    // notify_all is done with changed_.
    changed_.notify_all();
  }
  std::vector<std::string> lines() const {
    std::lock_guard lock(mutex_);
    return lines_;
  }
  // The lines as soon as there are that many.
  std::vector<std::string> wait(size_t count) const {
    std::unique_lock lock(mutex_);
    // Counts from the beginning of the log and not from the last wait, which is why tests ask for
    // growing totals. If time runs out the test is marked as failed, but the lines seen so far are
    // returned all the same, perhaps fewer than count.
    EXPECT_TRUE(changed_.wait_for(lock, kPatience, [&] { return lines_.size() >= count; })) << "saw " << lines_.size();
    return lines_;
  }

 private:
  mutable std::mutex mutex_;
  mutable std::condition_variable changed_;
  std::vector<std::string> lines_;
};

// Notes every message; answers a request with its payload.
struct Recorder : MessageObserver {
  void onMessage(const std::shared_ptr<Connection>&, uint16_t type, const DataView& payload) override {
    log.add(std::to_string(type) + ":" + text(payload));
  }
  void onRequest(const std::shared_ptr<Connection>&, uint16_t, const DataView& request, DataBuffer& reply) override {
    reply.assign(request.data, request.data + request.size);
  }
  Log log;
};

struct StatusRecorder : ConnectStatusListener {
  void onConnected(const std::shared_ptr<Connection>&) override { log.add("connected"); }
  void onConnectFailed(const std::shared_ptr<Connection>&) override { log.add("failed"); }
  void onDisconnected(const std::weak_ptr<Connection>&) override { log.add("disconnected"); }
  Log log;
};

// Keeps the connections that a server accepts, each observed by `recorder` from its first message on.
struct Host : ServerListener {
  void onClientConnected(const std::shared_ptr<Server>&, const std::shared_ptr<Connection>& connection) override {
    connection->addMessageObserver(1, &recorder);
    connection->setRequestObserver(1, &recorder);
    // The observers are set by now, and the line is logged after the connection is stored, so
    // whoever has seen "connected" finds it in clients. The log's own lock is taken inside this
    // one and never the other way round.
    std::lock_guard lock(mutex);
    clients.push_back(connection);
    log.add("connected");
  }
  void onClientDisconnected(const std::weak_ptr<Server>&, const std::shared_ptr<Connection>&) override {
    // The connection stays in clients, so indexes keep counting everything accepted since the
    // start or the last forgetClients.
    log.add("disconnected");
  }
  // Waits, because a client can be connected before the server has announced it. Gives null if the
  // connection does not come in time.
  std::shared_ptr<Connection> client(size_t index) {
    std::shared_ptr<Connection> found;
    eventually([&] {
      std::lock_guard lock(mutex);
      if (index < clients.size()) found = clients[index];
      return found != nullptr;
    });
    return found;
  }
  void forgetClients() {
    // Declared before the lock and therefore destroyed after it: the connections are let go with
    // the mutex free.
    std::vector<std::shared_ptr<Connection>> forgotten;
    std::lock_guard lock(mutex);
    clients.swap(forgotten);
  }
  std::mutex mutex;
  std::vector<std::shared_ptr<Connection>> clients;  // guarded by mutex
  Recorder recorder;
  Log log;
};

inline std::shared_ptr<AsioContext> startedContext() {
  auto context = std::make_shared<AsioContext>();
  context->start();
  return context;
}

// The two transports, for typed tests.
struct Tcp {
  using ClientConnection = TCPAsioConnection;
  using Socket = asio::ip::tcp::socket;

  explicit Tcp(const std::shared_ptr<AsioContext>& context)
      : server(std::make_shared<TCPAsioServer>(context, asio::ip::tcp::endpoint(asio::ip::address_v4::loopback(), 0))) {
  }
  // The server was bound to port 0, for which the system picks a free port, so the real one has to
  // be asked for.
  asio::ip::tcp::endpoint address() { return server->acceptor().local_endpoint(); }
  static asio::ip::tcp::endpoint nowhere() { return {asio::ip::address_v4::loopback(), 1}; }

  std::shared_ptr<TCPAsioServer> server;
};

struct Local {
  using ClientConnection = LocalAsioConnection;
  using Socket = asio::local::stream_protocol::socket;

  explicit Local(const std::shared_ptr<AsioContext>& context)
      : server(std::make_shared<LocalAsioServer>(context, address(), false)) {}
  static std::string address() {
    // The process id keeps test programs that run side by side from using the same path.
    return (std::filesystem::temp_directory_path() / ("zell_net_test." + std::to_string(getpid()))).string();
  }
  static std::string nowhere() { return address() + ".nobody"; }

  std::shared_ptr<LocalAsioServer> server;
};

// A running server, and a context for its clients.
template <class Transport>
class NetTest : public testing::Test {
 protected:
  using Client = typename Transport::ClientConnection;

  void SetUp() override {
    // Listens before the server starts, so the first client cannot be missed.
    transport.server->addListener(&host);
    transport.server->start();
  }
  void TearDown() override {
    transport.server->removeListener(&host);
    transport.server->stop();
    // The contexts stop last, since the server and the connections do their work on them.
    client_context->stop();
    server_context->stop();
  }

  std::shared_ptr<Client> newClient() { return std::make_shared<Client>(client_context); }
  std::shared_ptr<Client> connectedClient() {
    auto client = newClient();
    EXPECT_TRUE(client->connectBlocking(transport.address()));
    return client;
  }
  // A peer that knows nothing of this library.
  typename Transport::Socket rawPeer() {
    // Nobody runs raw_context, so raw peers can use blocking operations only.
    typename Transport::Socket socket(raw_context);
    socket.connect(typename Transport::Socket::protocol_type::endpoint(transport.address()));
    return socket;
  }

  // The order of the members matters: transport is built from server_context, and host is
  // destroyed after the server that reports to it.
  std::shared_ptr<AsioContext> server_context = startedContext();
  std::shared_ptr<AsioContext> client_context = startedContext();
  Host host;
  Transport transport{server_context};
  asio::io_context raw_context;
};

using Transports = testing::Types<Tcp, Local>;

// Descriptors and threads of this process.
inline size_t entriesOf(const char* folder) {
  // Iterating opens the folder itself, which counts as one more entry in a list of open
  // descriptors. The numbers are good for comparing with each other.
  return std::distance(std::filesystem::directory_iterator(folder), std::filesystem::directory_iterator());
}

}  // namespace vek::net
