// Many short lives: nothing may be left of a connection, whoever ends it and whenever.
#include "tests/wire/net/Support.h"

namespace vek::net {
namespace {

constexpr int kLives = kSanitized ? 2'000 : 20'000;

// Notes what is open before, and checks that no more is open after.
class Leftovers {
 public:
  ~Leftovers() {
    EXPECT_TRUE(eventually([this] { return entriesOf("/proc/self/fd") <= descriptors_; }))
        << entriesOf("/proc/self/fd") << " descriptors, " << descriptors_ << " before";
    EXPECT_TRUE(eventually([this] { return entriesOf("/proc/self/task") <= threads_; }));
  }

 private:
  const size_t descriptors_ = entriesOf("/proc/self/fd");
  const size_t threads_ = entriesOf("/proc/self/task");
};

template <class Transport>
struct LifecycleTest : NetTest<Transport> {
  void SetUp() override {
    NetTest<Transport>::SetUp();
    this->connectedClient()->close();  // a context opens some descriptors with its first socket
    this->host.log.wait(2);
    this->host.forgetClients();
  }
};
TYPED_TEST_SUITE(LifecycleTest, Transports);

// Connects again and again inside its own callbacks, with frames under way in both directions.
template <class Transport>
struct Restless : ConnectStatusListener, MessageObserver {
  using Client = typename Transport::ClientConnection;

  void onConnected(const std::shared_ptr<Connection>& connection) override {
    ++connects;
    greeted = false;
    for (int i = 0; i < 3; ++i) connection->send(3, bytes);
    if (connects % 3 == 0) connection->close();
  }
  // A second read loop would deliver a greeting of an earlier connection, or one greeting twice.
  void onMessage(const std::shared_ptr<Connection>& connection, uint16_t, const DataView& payload) override {
    EXPECT_EQ(payload.size, bytes.size());
    EXPECT_FALSE(greeted);
    greeted = true;
    connection->close();
  }
  void onDisconnected(const std::weak_ptr<Connection>& connection) override {
    const auto client = std::static_pointer_cast<Client>(connection.lock());
    if (connects < kLives && client && client->connect(target)) return;
    ended.set_value();
  }

  decltype(std::declval<Transport>().address()) target;
  DataBuffer bytes = DataBuffer(20'000, 'x');
  int connects = 0;
  bool greeted = false;
  std::promise<void> ended;
};

TYPED_TEST(LifecycleTest, ReconnectingInsideCallbacksLeavesNothingBehind) {
  struct Greeter : ServerListener {
    void onClientConnected(const std::shared_ptr<Server>&, const std::shared_ptr<Connection>& connection) override {
      connection->send(2, bytes);
      if (++clients % 5 == 0) connection->close();
    }
    DataBuffer bytes = DataBuffer(20'000, 'x');
    int clients = 0;
  } greeter;
  this->transport.server->removeListener(&this->host);
  this->transport.server->addListener(&greeter);
  {
    const Leftovers none;
    Restless<TypeParam> restless;
    restless.target = this->transport.address();
    const auto client = this->newClient();
    client->addMessageObserver(2, &restless);
    client->addConnectStatusListener(&restless);
    client->connect(restless.target);
    EXPECT_EQ(restless.ended.get_future().wait_for(kPatience * 2), std::future_status::ready) << restless.connects;
    client->removeConnectStatusListener(&restless);
  }
  this->transport.server->removeListener(&greeter);
}

// Several threads connect, send, wait and close as they like; one client each and one that they share.
TYPED_TEST(LifecycleTest, SharedConnectionsSurviveEveryOrderOfCalls) {
  const Leftovers none;
  const auto shared = this->newClient();
  std::vector<std::jthread> threads;
  for (int thread = 0; thread < 4; ++thread) {
    threads.emplace_back([&, thread] {
      const DataBuffer bytes(thread * 10'000);
      for (int i = 0; i < kLives / 20; ++i) {
        const auto own = this->newClient();
        own->connect(this->transport.address());
        for (const auto& client : {own, shared}) {
          client->send(2, bytes);
          client->request(1, bytes);
          if (i % 3 == 0) client->sendTimed(2, bytes, i % 2);
          if (i % 5 == 0) client->requestTimed(1, bytes, 1);
        }
        if ((i + thread) % 2) {
          shared->connectBlocking(this->transport.address());
        } else {
          shared->close();
        }
        own->close();
      }
    });
  }
  threads.clear();
  shared->close();
  this->host.forgetClients();
}

// A client library's way: its own context for each attempt, stopped while the listener still retries.
TEST(Lifecycle, StoppedContextsKeepNothingAlive) {
  struct Retrier : ConnectStatusListener {
    void onConnectFailed(const std::shared_ptr<Connection>& connection) override {
      std::static_pointer_cast<LocalAsioConnection>(connection)->connect(Local::address());
    }
  };
  const Leftovers none;
  const auto server_context = startedContext();
  for (int i = 0; i < kLives / 10; ++i) {
    Local transport(server_context);
    Retrier retrier;
    auto context = startedContext();
    auto client = std::make_shared<LocalAsioConnection>(context);
    client->addConnectStatusListener(&retrier);
    client->connect(Local::address());
    if (i % 2) transport.server->start();  // a retry may succeed right between close and stop
    client->close();
    context->stop();
    const std::weak_ptr<AsioContext> gone = context;
    client.reset();
    context.reset();
    ASSERT_TRUE(gone.expired()) << i;
  }
}

}  // namespace
}  // namespace vek::net
