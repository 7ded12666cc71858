/*
 * Checks servers over real sockets: how they accept, turn clients away, outlive a shortage of
 * descriptors and stop, then what a start does about a taken TCP port or an existing socket file.
 * The typed tests run once for each entry of Transports, against a fixture whose host logs
 * connections. Callbacks arrive asynchronously, so tests wait on a log or poll before comparing.
 * Listeners are locals and are removed before they go out of scope.
 */
#include <sys/resource.h>
#include <sys/stat.h>

#include <ctime>
#include <fstream>

#include "tests/wire/net/Support.h"

namespace vek::net {
namespace {

template <class Transport>
struct ServerTest : NetTest<Transport> {};
TYPED_TEST_SUITE(ServerTest, Transports);

// The host adds its observer in onClientConnected; the peer's bytes are there long before.
TYPED_TEST(ServerTest, ObserversSeeTheFirstMessage) {
  std::promise<void> go_on;
  // Occupies the thread that runs it until go_on is set, so the peer can connect, write and close
  // first. The kernel completes the connect without waiting for an accept.
  asio::post(this->server_context->ioContext(), [&] { go_on.get_future().wait(); });
  auto peer = this->rawPeer();
  // The literal holds zero bytes, so its length is spelled out: 8 bytes of header and 2 of text.
  // Otherwise the terminating zero would go along as an eleventh byte.
  asio::write(peer, asio::buffer("\1\1\0\0\2\0\0\0hi", 10));
  peer.close();
  go_on.set_value();
  EXPECT_EQ(this->host.recorder.log.wait(1).front(), "1:hi");
  EXPECT_EQ(this->host.log.wait(2), (std::vector<std::string>{"connected", "disconnected"}));
}

TYPED_TEST(ServerTest, AClientTurnedAwayIsReportedAsEnded) {
  struct Doorman : ServerListener {
    void onClientConnected(const std::shared_ptr<Server>&, const std::shared_ptr<Connection>& connection) override {
      // An int is no std::exception, so a server that caught only those would let this one
      // through.
      if (throws) throw 1;
      connection->close();
    }
    std::atomic<bool> throws{false};
  } doorman;
  EXPECT_TRUE(this->transport.server->addListener(&doorman));
  EXPECT_FALSE(this->transport.server->addListener(&doorman));
  for (const bool throws : {false, true}) {
    doorman.throws = throws;
    const size_t seen = this->host.log.lines().size();
    const auto client = this->connectedClient();
    EXPECT_EQ(this->host.log.wait(seen + 2).back(), "disconnected");
    EXPECT_TRUE(eventually([&] { return !client->isConnected(); }));
  }
  EXPECT_TRUE(this->transport.server->removeListener(&doorman));
  EXPECT_EQ(text(this->connectedClient()->request(1, view("welcome")).get()), "welcome");
}

TYPED_TEST(ServerTest, StopClosesEveryConnectionNewestFirst) {
  struct Order : ServerListener {
    void onClientDisconnected(const std::weak_ptr<Server>&, const std::shared_ptr<Connection>& connection) override {
      // Recorded before the log line, so that five lines in the log mean five entries in the
      // vector.
      ended.push_back(connection.get());
      log.add("");
    }
    std::vector<Connection*> ended;
    Log log;
  } order;
  this->transport.server->addListener(&order);
  std::vector<std::shared_ptr<Connection>> clients;
  std::vector<Connection*> newest_first;
  for (size_t i = 0; i < 5; ++i) {
    clients.push_back(this->connectedClient());
    newest_first.insert(newest_first.begin(), this->host.client(i).get());
  }
  this->transport.server->stop();
  for (Connection* connection : newest_first) EXPECT_FALSE(connection->isConnected());
  order.log.wait(5);
  EXPECT_EQ(order.ended, newest_first);
  this->transport.server->removeListener(&order);
}

TYPED_TEST(ServerTest, StopsFromACallbackWhileOthersStopItToo) {
  struct Stopper : MessageObserver {
    void onMessage(const std::shared_ptr<Connection>&, uint16_t, const DataView&) override {
      // This runs inside a callback of a connection that stop() closes, so a stop() that waited
      // for running callbacks would never return.
      server->stop();
      done.set_value();
    }
    std::shared_ptr<Server> server;
    std::promise<void> done;
  } stopper;
  stopper.server = this->transport.server;
  const auto client = this->connectedClient();
  this->host.client(0)->addMessageObserver(2, &stopper);
  client->send(2, {});
  std::jthread other([&] { this->transport.server->stop(); });
  // The other one may have come first and closed the connection.
  EXPECT_TRUE(eventually([&] { return !this->host.client(0)->isConnected(); }));
  other.join();
  this->host.client(0)->removeMessageObserver(2, &stopper);
}

TYPED_TEST(ServerTest, GoesOnAcceptingAfterTheProcessRanOutOfDescriptors) {
  rlimit limit;
  getrlimit(RLIMIT_NOFILE, &limit);
  const auto first = this->connectedClient();
  this->host.log.wait(1);
  // Room for the peers alone: each accept fails until they are gone.
  const rlimit tight{entriesOf("/proc/self/fd") + 3, limit.rlim_max};
  std::vector<typename TypeParam::Socket> peers;
  // Only the soft limit goes down. The hard one stays as it was, so the process may raise the soft
  // one again without privileges.
  setrlimit(RLIMIT_NOFILE, &tight);
  try {
    while (peers.size() < 100) peers.push_back(this->rawPeer());
  } catch (const std::system_error&) {
  }
  EXPECT_EQ(text(first->request(1, view("still served")).get()), "still served");
  // clock() counts the processor time of the whole process while this thread sleeps. A thread
  // spinning on failed accepts would burn about 300 ms here, against the 100 ms allowed.
  const std::clock_t used = std::clock();
  std::this_thread::sleep_for(300ms);
  EXPECT_LT(std::clock() - used, CLOCKS_PER_SEC / 10);  // it does not try again and again
  setrlimit(RLIMIT_NOFILE, &limit);
  peers.clear();
  EXPECT_EQ(text(this->connectedClient()->request(1, view("accepted")).get()), "accepted");
}

TEST(TCPAsioServer, ReportsAPortInUse) {
  const auto context = startedContext();
  Tcp first(context);
  first.server->start();
  const auto second = std::make_shared<TCPAsioServer>(context, first.address());
  // The second round shows that a failed start leaves the server able to try again.
  for (int i = 0; i < 2; ++i) {
    try {
      second->start();
      ADD_FAILURE();
    } catch (const std::system_error& error) {
      EXPECT_EQ(error.code().value(), EADDRINUSE);
      EXPECT_EQ(std::string(error.what()).substr(0, 6), "bind: ");
    }
  }
  first.server.reset();  // frees the port
  second->start();
  second->stop();
  // A stopped TCP server does not start again, unlike the local one below.
  EXPECT_THROW(second->start(), std::system_error);
}

class LocalServerFile : public testing::Test {
 protected:
  void TearDown() override { std::filesystem::remove(path); }
  std::shared_ptr<LocalAsioServer> server(bool world_access = false) {
    return std::make_shared<LocalAsioServer>(context, path, world_access);
  }
  const std::string path = Local::address();
  const std::shared_ptr<AsioContext> context = startedContext();
};

TEST_F(LocalServerFile, ExistsWhileTheServerRuns) {
  const auto server = this->server(true);
  for (int i = 0; i < 2; ++i) {
    server->start();
    EXPECT_EQ(std::filesystem::status(path).permissions(), std::filesystem::perms::all);
    server->stop();
    EXPECT_FALSE(std::filesystem::exists(path));
  }
  // On Linux a socket path has 108 bytes including its final zero, so 107 characters still fit.
  // The constructor already refuses this one.
  EXPECT_THROW(LocalAsioServer(context, std::string(108, 'x'), false), std::system_error);
}

TEST_F(LocalServerFile, OfACrashedServerIsReplaced) {
  {
    // Closing an acceptor does not unlink its socket file, so the end of this scope leaves a file
    // nobody listens on.
    asio::io_context io;
    asio::local::stream_protocol::acceptor crashed(io, path);
  }
  ASSERT_TRUE(std::filesystem::exists(path));
  server()->start();
}

TEST_F(LocalServerFile, OfALiveServerOrOfAnyOtherKindIsLeftAlone) {
  const auto live = server();
  live->start();
  const auto late = server();
  EXPECT_THROW(late->start(), std::system_error);
  EXPECT_TRUE(std::make_shared<LocalAsioConnection>(context)->connectBlocking(path));
  live->stop();
  // stop() has removed the socket, so this creates an ordinary file of 5 bytes, which a start that
  // unlinked whatever it found would lose.
  std::ofstream(path) << "notes";
  EXPECT_THROW(late->start(), std::system_error);
  EXPECT_EQ(std::filesystem::file_size(path), 5u);
  std::filesystem::remove(path);
  late->start();
}

}  // namespace
}  // namespace vek::net
