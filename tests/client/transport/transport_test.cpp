// The way to the server: connecting, connecting again, and what waits for the polling thread.
#include <gtest/gtest.h>

#include <string>
#include <thread>

#include "client/transport/LocalIPCClient.h"
#include "client/transport/NetIPCClient.h"
#include "tests/wire/net/Support.h"

namespace zell::glue {
namespace {

using vek::net::DataView;
using vek::net::entriesOf;
using vek::net::eventually;

// The type of the address chooses the overload: an endpoint makes a TCP client, a string a local
// one. That lets each typed test be written once for both transports.
std::shared_ptr<IPCClient> make_client(const std::shared_ptr<vek::net::AsioContext>& context,
                                       const asio::ip::tcp::endpoint& server) {
  return std::make_shared<NetIPCClient>(context, "127.0.0.1", server.port());
}
std::shared_ptr<IPCClient> make_client(const std::shared_ptr<vek::net::AsioContext>& context,
                                       const std::string& server) {
  return std::make_shared<LocalIPCClient>(context, server);
}

auto now() {
  return std::chrono::steady_clock::now();
}
// The deadline for something that should happen. Passing now() instead only looks at what is
// already there.
auto soon() {
  return now() + vek::net::kPatience;
}

template <class Transport>
class TransportTest : public vek::net::NetTest<Transport> {
 protected:
  std::shared_ptr<IPCClient> make_client() {
    // Needs the qualification, because the member function hides the free ones of the same name.
    return glue::make_client(this->client_context, this->transport.address());
  }
  // The endpoint of the next connection.
  std::shared_ptr<IPCEndPoint> connected(IPCClient& client) {
    // The callback refers to this local promise and stays set after the return. A test that
    // connects the same client again must therefore replace it first, as calling this function
    // does.
    std::promise<std::shared_ptr<IPCEndPoint>> endpoint;
    client.setConnectCallback([&](auto connected) { endpoint.set_value(std::move(connected)); });
    EXPECT_TRUE(client.connect());
    return endpoint.get_future().get();
  }
};
TYPED_TEST_SUITE(TransportTest, vek::net::Transports);

TYPED_TEST(TransportTest, QueuesWhatTheServerSendsUntilItIsTaken) {
  const auto client = this->make_client();
  const auto endpoint = this->connected(*client);
  EXPECT_EQ(endpoint->waitForMessage(now()).kind, ReceivedKind::kNone);

  const auto server = this->host.client(0);
  // This type isn't queued at all: the first message that the client sees is the 5 bytes of
  // "hello".
  server->send(3, DataView("not for clients", 15));
  server->send(1, DataView("hello", 5));
  server->send(2, DataView("part", 4));
  server->send(4, DataView("last", 4));
  std::vector<uint8_t> message;
  for (int i = 0; i < 2; ++i) {  // looking doesn't take it
    const MessageHeader header = endpoint->waitForMessage(soon());
    EXPECT_EQ(header.kind, ReceivedKind::kProtocol);
    EXPECT_EQ(header.length, 5u);
  }
  endpoint->receive(message);
  EXPECT_EQ(vek::net::text(message), "hello");

  // Type 2 is a part that others follow, type 4 the last one, which is what final tells.
  EXPECT_FALSE(endpoint->waitForMessage(soon()).final);
  endpoint->receive(message);
  EXPECT_EQ(vek::net::text(message), "part");
  EXPECT_TRUE(endpoint->waitForMessage(soon()).final);
  endpoint->receive(message);
  EXPECT_EQ(endpoint->waitForMessage(now()).kind, ReceivedKind::kNone);

  EXPECT_TRUE(endpoint->send("answer", 6));
  EXPECT_EQ(this->host.recorder.log.wait(1), std::vector<std::string>{"1:answer"});
  EXPECT_TRUE(client->close());
  EXPECT_TRUE(endpoint->isDisconnected());
  EXPECT_FALSE(endpoint->send("late", 4));
  // False, because the client was closed already.
  EXPECT_FALSE(client->close());
}

TYPED_TEST(TransportTest, KeepsTryingUntilItIsClosed) {
  const auto client = glue::make_client(this->client_context, this->transport.nowhere());
  std::vector<size_t> descriptors;  // the first connect makes some that the I/O thread keeps
  for (int i = 0; i < 2; ++i) {
    EXPECT_TRUE(client->connect());
    std::this_thread::sleep_for(std::chrono::milliseconds(30));
    // True from the start of an attempt, not only once a server has answered.
    EXPECT_TRUE(client->isConnected()) << "an attempt is under way";
    EXPECT_TRUE(client->close());
    EXPECT_FALSE(client->isConnected());
    // Gives the I/O thread time to release what the attempt used before the descriptors are
    // counted.
    std::this_thread::sleep_for(std::chrono::milliseconds(30));
    descriptors.push_back(entriesOf("/proc/self/fd"));
  }
  EXPECT_EQ(descriptors[0], descriptors[1]);
}

TYPED_TEST(TransportTest, ConnectsAnewAfterTheConnectionWasLostOrClosed) {
  const auto client = this->make_client();
  const auto first = this->connected(*client);
  this->host.client(0)->close();
  // The deadline is still ahead, but the wait ends early with nothing.
  EXPECT_EQ(first->waitForMessage(soon()).kind, ReceivedKind::kNone) << "doesn't wait for a lost connection";
  EXPECT_TRUE(eventually([&] { return !client->isConnected(); }));
  EXPECT_TRUE(first->isDisconnected());

  // Each connection has an endpoint of its own. The test holds on to the old ones to see that they
  // stay disconnected.
  const auto second = this->connected(*client);
  EXPECT_FALSE(second->isDisconnected());
  EXPECT_TRUE(first->isDisconnected()) << "what it had received is no message of the new connection";
  EXPECT_TRUE(second->close()) << "closes the client";
  const auto third = this->connected(*client);
  EXPECT_FALSE(third->isDisconnected());
  EXPECT_TRUE(second->isDisconnected()) << "the endpoint of a closed client doesn't come back to life";
}

TYPED_TEST(TransportTest, ClosesAConnectionThatTheCallbackCannotUse) {
  const auto client = this->make_client();
  client->setConnectCallback([](const auto&) { throw std::runtime_error("no memory for a session"); });
  // Starting succeeds all the same; that the callback threw shows only when the client is no
  // longer connected.
  EXPECT_TRUE(client->connect());
  EXPECT_TRUE(eventually([&] { return !client->isConnected(); }));
}

TEST(Transport, TellsOfATargetThatCannotBe) {
  const auto context = vek::net::startedContext();
  // A local socket's path has room for 108 bytes on Linux, including the terminating null, so this
  // one is too long by one. Such errors reach the caller, whereas a server that is merely absent
  // is tried again.
  EXPECT_THROW(std::make_shared<LocalIPCClient>(context, std::string(108, 'x'))->connect(), std::system_error);
  EXPECT_THROW(std::make_shared<NetIPCClient>(context, "no such host", 1)->connect(), std::system_error);
}

// The queue alone, without a server.
class Queue : public testing::Test {
 protected:
  // Queues one message for each type, filled with its running number. The numbers go on from call
  // to call, so a test that starts over has to reset last.
  void arrive(std::initializer_list<uint16_t> types, size_t size = 1) {
    for (const uint16_t type : types) endpoint.onMessage(nullptr, type, std::vector<uint8_t>(size, ++last));
  }
  // The first byte of each message, as they are taken: they count from 1.
  std::vector<int> take_all() {
    std::vector<int> messages;
    std::vector<uint8_t> bytes;
    while (endpoint.waitForMessage(now()).kind != ReceivedKind::kNone) {
      endpoint.receive(bytes);
      messages.push_back(bytes.at(0));
    }
    return messages;
  }

  // Stands on a connection that was never opened; messages are handed straight to onMessage().
  IPCEndPointImpl endpoint{{},
                           std::make_shared<vek::net::TCPAsioConnection>(std::make_shared<vek::net::AsioContext>())};
  uint8_t last = 0;
};

TEST_F(Queue, DropsImagesThatStandBeforeAFreshMessage) {
  // Whole images at the front of the queue go, up to the first entry that isn't part of one. With
  // {2, 4, 1} the image is messages 1 and 2, so 3 is left; with two whole images nothing is left.
  const struct {
    std::initializer_list<uint16_t> types;
    std::vector<int> left;
  } cases[] = {
      {{2, 4, 1}, {3}},
      {{2, 4, 2, 4}, {}},
      // A single part stays,
      {{4, 1}, {1, 2}},
      // as does an image that still arrives,
      {{2, 2, 1}, {1, 2, 3}},
      // and what is behind the message.
      {{1, 2, 4}, {1, 2, 3}},
  };
  for (const auto& test : cases) {
    last = 0;
    arrive(test.types);
    endpoint.dropStaleMessages();
    EXPECT_EQ(take_all(), test.left);
  }
}

TEST_F(Queue, DropsTheOldestWholeImagesWhenNobodyPolls) {
  // Message 1 takes one byte, 2 and 3 half of the limit, 4 to 6 three eighths. Message 7 adds an
  // eighth and so exceeds the limit by that one byte. Dropping 4 and 6 frees a quarter, which
  // leaves room for 8.
  constexpr size_t kQuarter = IPCEndPointImpl::kMaximumQueuedBytes / 4;
  arrive({1});
  arrive({2, 4}, kQuarter);  // perhaps taken in part: stays
  arrive({2, 1, 4}, kQuarter / 2);
  arrive({2, 4}, kQuarter / 2);  // too much: the image before this one goes, the message in it doesn't
  EXPECT_EQ(take_all(), (std::vector{1, 2, 3, 5, 7, 8}));
}

}  // namespace
}  // namespace zell::glue
