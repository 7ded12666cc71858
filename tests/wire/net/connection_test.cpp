/*
 * Runs the same tests over TCP and over local sockets, against a server that NetTest starts and
 * whose accepted connections Host keeps in order. The test thread sends and requests, the threads
 * of two contexts or of an executor call the observers, and what they saw comes back through a Log
 * or an atomic that the test waits for. Observers often live on the test's stack, so several tests
 * close the connection or remove the observer before they return. Executors come after the plain
 * cases, and what only one transport has comes last.
 */
#include <numeric>

#include "tests/wire/net/Support.h"

namespace vek::net {
namespace {

template <class Transport>
struct ConnectionTest : NetTest<Transport> {};
TYPED_TEST_SUITE(ConnectionTest, Transports);

TYPED_TEST(ConnectionTest, CarriesMessagesBothWays) {
  const auto client = this->connectedClient();
  Recorder recorder;
  client->addMessageObserver(2, &recorder);
  EXPECT_TRUE(client->send(1, view("from client")));
  // Has no observer on the server and must vanish without harming the frames around it: the log
  // below shows just its two neighbours.
  EXPECT_TRUE(client->send(7, view("nobody wants this")));
  EXPECT_TRUE(client->sendBlocking(1, {}));
  EXPECT_EQ(this->host.recorder.log.wait(2), (std::vector<std::string>{"1:from client", "1:"}));
  const std::string image(300'000, 'i');
  EXPECT_TRUE(this->host.client(0)->sendTimed(2, view(image), 60'000));
  EXPECT_EQ(recorder.log.wait(1), std::vector{"2:" + image});
}

// Frames of all sizes and from all kinds of send leave whole, and those of one thread in order.
TYPED_TEST(ConnectionTest, NeverMixesFramesOfSeveralSenders) {
  struct Checker : MessageObserver {
    void onMessage(const std::shared_ptr<Connection>&, uint16_t type, const DataView& payload) override {
      uint32_t number;
      // A failed ASSERT only leaves this function. The frame is then not counted in received, so
      // the wait at the end fails as well.
      ASSERT_GE(payload.size, sizeof number);
      std::memcpy(&number, payload.data, sizeof number);
      ASSERT_EQ(number, next[type]++);
      for (size_t i = sizeof number; i < payload.size; ++i) ASSERT_EQ(payload.data[i], static_cast<uint8_t>(type));
      ++received;
    }
    // Indexed by type, which stays below 14. No executor is set, so one I/O thread does all the
    // counting here; received is atomic because the test thread reads it meanwhile.
    std::array<uint32_t, 20> next{};
    std::atomic<int> received{0};
  } checker;
  const auto client = this->connectedClient();
  for (uint16_t type = 10; type < 14; ++type) this->host.client(0)->addMessageObserver(type, &checker);
  constexpr int kFrames = 300;
  std::vector<std::jthread> senders;
  for (uint16_t type = 10; type < 14; ++type) {
    senders.emplace_back([&, type] {
      for (uint32_t i = 0; i < kFrames; ++i) {
        // The sizes jump about: i = 0 gives 4 bytes, 100 gives 70004 and 120 gives 804, as 100800
        // wraps at 100000. The first four bytes hold the number and the rest the type, so a mixed
        // frame shows at the first wrong byte.
        DataBuffer payload(4 + i * i * 7 % 100'000, static_cast<uint8_t>(type));
        std::memcpy(payload.data(), &i, sizeof i);
        // Each thread goes through the three kinds of send in turn, so its order has to hold
        // between them too. The payload ends with each pass; nothing may refer to it after the
        // call.
        const bool sent = i % 3 == 0   ? client->send(type, payload)
                          : i % 3 == 1 ? client->sendBlocking(type, payload)
                                       : client->sendTimed(type, payload, 60'000);
        ASSERT_TRUE(sent);
      }
    });
  }
  // Destroying a jthread joins it, so everything has been sent after this line.
  senders.clear();
  EXPECT_TRUE(eventually([&] { return checker.received == 4 * kFrames; }));
  client->close();
  // The second line is "disconnected"; the checker must not leave the stack while the server may
  // still deliver to it.
  this->host.log.wait(2);
}

TYPED_TEST(ConnectionTest, AnswersRequests) {
  const auto client = this->connectedClient();
  EXPECT_EQ(text(client->request(1, view("question")).get()), "question");
  EXPECT_EQ(text(client->requestTimed(1, view("in time"), 60'000)), "in time");
  // A request without an observer is answered with nothing, rather than left open.
  EXPECT_TRUE(client->request(5, view("nobody answers")).get().empty());
  const std::string large(1'000'000, 'x');
  EXPECT_EQ(text(client->request(1, view(large)).get()), large);
}

// 300 requests at once for 127 ids: each is answered with its own reply or refused with an empty one.
TYPED_TEST(ConnectionTest, NeverMixesUpReplies) {
  const auto client = this->connectedClient();
  std::vector<std::future<DataBuffer>> replies;
  for (int i = 0; i < 300; ++i) replies.push_back(client->request(1, view(std::to_string(i))));
  int answered = 0;
  for (int i = 0; i < 300; ++i) {
    // Waits with a limit first, because get() alone would hang forever on a lost reply.
    ASSERT_EQ(replies[i].wait_for(kPatience), std::future_status::ready);
    const std::string reply = text(replies[i].get());
    // An empty reply means refused, as no question here is empty.
    if (reply.empty()) continue;
    EXPECT_EQ(reply, std::to_string(i));
    ++answered;
  }
  // The first 127 requests are sure to find a free id. Later ones get one only if a reply has
  // already released it, so the exact number depends on timing.
  EXPECT_GE(answered, 127);
}

TYPED_TEST(ConnectionTest, RequestsEndWhenTheReplyDoesNotCome) {
  const auto client = this->newClient();
  // Without a connection each call ends at once, the request with an empty reply and the sends
  // with false.
  EXPECT_TRUE(client->request(1, view("unconnected")).get().empty());
  EXPECT_FALSE(client->send(1, {}));
  EXPECT_FALSE(client->sendBlocking(1, {}));
  EXPECT_FALSE(client->sendTimed(1, {}, 100));

  ASSERT_TRUE(client->connectBlocking(this->transport.address()));
  // Holds the server's I/O thread inside the handler until released is set, so no later request on
  // that connection can be answered meanwhile.
  struct Mute : MessageObserver {
    void onRequest(const std::shared_ptr<Connection>&, uint16_t, const DataView&, DataBuffer&) override {
      released.get_future().wait();
    }
    std::promise<void> released;
  } mute;
  this->host.client(0)->setRequestObserver(3, &mute);
  // Gives up after one millisecond, while the handler is still holding on to the request.
  EXPECT_TRUE(client->requestTimed(3, {}, 1).empty());
  auto waiting = client->request(1, view("behind it"));
  auto cancelled = client->request(1, view("cancelled"));
  // Ids count up from one for each client: the unconnected request, the timed one and "behind it"
  // came first, so "cancelled" has id 4. Another request further up would shift it.
  client->cancelRequest(4);
  // Cancelling drops the promise, so the future throws; a closed connection gives an empty reply
  // instead.
  EXPECT_THROW(cancelled.get(), std::future_error);
  client->close();
  EXPECT_TRUE(waiting.get().empty());
  mute.released.set_value();
  this->host.client(0)->removeRequestObserver(3);  // the request may still be on its way
}

TYPED_TEST(ConnectionTest, SharedPayloadsLiveUntilTheyAreWritten) {
  // The payload has to be released in both ways a send can end: written out to a peer that reads,
  // or given up when the connection closes.
  for (const bool reads : {true, false}) {
    auto peer = this->rawPeer();
    const auto server_side = this->host.client(reads ? 0 : 1);
    // 32 MiB are more than the socket's buffers take, so the write cannot be complete before the
    // peer starts to read.
    auto payload = std::make_shared<const DataBuffer>(32 << 20, 'x');
    const std::weak_ptr<const DataBuffer> watched = payload;
    EXPECT_TRUE(server_side->sendShared(std::array{SharedFrame{2, share(payload, *payload)}, SharedFrame{3, {}}}));
    // From here on only the connection keeps the buffer alive.
    payload.reset();
    EXPECT_FALSE(watched.expired());
    EXPECT_GT(server_side->unsentBytes(), 0u);
    if (reads) {
      // A frame is a header of 8 bytes and the payload. The second frame has no payload, so it is
      // a header alone, with its type in byte 1.
      DataBuffer frame(8 + (32 << 20));
      asio::read(peer, asio::buffer(frame));
      EXPECT_EQ(frame.back(), 'x');
      asio::read(peer, asio::buffer(frame.data(), 8));
      EXPECT_EQ(frame[1], 3);
    } else {
      server_side->close();
    }
    // The release happens on the I/O thread, some time after the last byte was read or the
    // connection closed.
    EXPECT_TRUE(eventually([&] { return watched.expired() && server_side->unsentBytes() == 0; }));
  }
}

TYPED_TEST(ConnectionTest, RefusesPayloadsThatThePeerWouldNotTake) {
  const auto client = this->connectedClient();
  const DataBuffer too_long(FrameHeader::kMaximumPayload + 1);
  EXPECT_FALSE(client->send(1, too_long));
  EXPECT_TRUE(client->request(1, too_long).get().empty());
  struct Generous : MessageObserver {
    void onRequest(const std::shared_ptr<Connection>&, uint16_t, const DataView&, DataBuffer& reply) override {
      // One byte beyond the limit: the client gets an empty reply in its place, and the connection
      // goes on working, as the last request shows.
      reply.resize(FrameHeader::kMaximumPayload + 1);
    }
  } generous;
  this->host.client(0)->setRequestObserver(2, &generous);
  EXPECT_TRUE(client->request(2, {}).get().empty());
  EXPECT_EQ(text(client->request(1, view("still there")).get()), "still there");
}

TYPED_TEST(ConnectionTest, TellsObserversInOrderAndSkipsRemovedOnes) {
  // Changes the list while it is being walked. On "a" it removes the observer behind it, which
  // must then not be told although it was registered when the message came, and adds a new one,
  // which hears from "b" on. On "b" both calls change nothing.
  struct Remover : MessageObserver {
    void onMessage(const std::shared_ptr<Connection>& connection, uint16_t, const DataView&) override {
      connection->removeMessageObserver(2, other);
      connection->addMessageObserver(2, later);
    }
    MessageObserver *other, *later;
  } remover;
  Recorder removed, later;
  remover.other = &removed;
  remover.later = &later;
  const auto client = this->connectedClient();
  const auto server_side = this->host.client(0);
  EXPECT_TRUE(server_side->addMessageObserver(2, &remover));
  EXPECT_FALSE(server_side->addMessageObserver(2, &remover));
  EXPECT_TRUE(server_side->addMessageObserver(2, &removed));
  client->send(2, view("a"));
  client->send(2, view("b"));
  EXPECT_EQ(later.log.wait(1).front(), "2:b");
  EXPECT_TRUE(removed.log.lines().empty());
  // False, since the remover has already taken it out.
  EXPECT_FALSE(server_side->removeMessageObserver(2, &removed));
  EXPECT_TRUE(server_side->removeMessageObserver(2, &remover));
  EXPECT_FALSE(server_side->removeMessageObserver(9, &remover));
  EXPECT_FALSE(server_side->removeRequestObserver(9));
  // The observer that was added on the way is still registered and goes here, before it leaves the
  // stack.
  server_side->removeAllHandlers(2);
  client->close();
}

TYPED_TEST(ConnectionTest, AnObserverThatThrowsLosesItsConnectionOnly) {
  struct Thrower : MessageObserver {
    void onMessage(const std::shared_ptr<Connection>&, uint16_t, const DataView&) override { throw 1; }
    void onRequest(const std::shared_ptr<Connection>&, uint16_t, const DataView&, DataBuffer&) override { throw 1; }
  } thrower;
  const auto healthy = this->connectedClient();
  for (uint64_t executor : {0, 1}) {
    const auto client = this->connectedClient();
    // The healthy client was accepted first and has index 0, so the clients of the two rounds are
    // 1 and 2.
    const auto server_side = this->host.client(executor + 1);
    server_side->setRequestObserver(2, &thrower, executor);
    // The handler never finishes its reply, and yet the request must end, with an empty one.
    EXPECT_TRUE(client->request(2, {}).get().empty());
    EXPECT_TRUE(eventually([&] { return !client->isConnected() && !server_side->isConnected(); }));
    // Healthy and the first client connect and the first one disconnects, which makes 3 lines; the
    // second round adds two more, which makes 5.
    this->host.log.wait(executor * 2 + 3);
  }
  EXPECT_EQ(text(healthy->request(1, view("alive")).get()), "alive");
}

TYPED_TEST(ConnectionTest, ReportsAFailedConnect) {
  StatusRecorder status;
  const auto client = this->newClient();
  EXPECT_TRUE(client->addConnectStatusListener(&status));
  EXPECT_FALSE(client->addConnectStatusListener(&status));
  // A failed connect is told differently: a local connection reports "disconnected" before
  // "failed", TCP reports the failure alone.
  const std::vector<std::string> expected = std::is_same_v<TypeParam, Tcp>
                                                ? std::vector<std::string>{"failed"}
                                                : std::vector<std::string>{"disconnected", "failed"};
  // True only says that the attempt has begun; how it ended comes through the listener.
  EXPECT_TRUE(client->connect(TypeParam::nowhere()));
  EXPECT_EQ(status.log.wait(expected.size()), expected);
  EXPECT_FALSE(client->isConnected());
  EXPECT_FALSE(client->connectBlocking(TypeParam::nowhere()));
  status.log.wait(expected.size() * 2);

  EXPECT_TRUE(client->connect(this->transport.address()));
  EXPECT_TRUE(client->isConnected());
  // One attempt is already under way or done, so a second is refused.
  EXPECT_FALSE(client->connect(this->transport.address()));
  // May be called before the connection stands; the frame waits until it does.
  EXPECT_TRUE(client->send(1, view("queued")));
  EXPECT_EQ(this->host.recorder.log.wait(1).front(), "1:queued");
  // Both failed attempts have left their lines, so "connected" is number 3 with TCP and number 5
  // with local sockets.
  EXPECT_EQ(status.log.wait(expected.size() * 2 + 1).back(), "connected");
  this->host.client(0)->close();
  EXPECT_EQ(status.log.wait(expected.size() * 2 + 2).back(), "disconnected");
  EXPECT_TRUE(client->removeConnectStatusListener(&status));
  EXPECT_FALSE(client->removeConnectStatusListener(&status));
}

TYPED_TEST(ConnectionTest, WhatWasSentBeforeACloseArrives) {
  struct Goodbye : ConnectStatusListener {
    void onConnected(const std::shared_ptr<Connection>& connection) override {
      connection->send(1, view("goodbye"));
      // Closes straight after the send, on the I/O thread that would have to write the frame. What
      // is queued must go out first.
      connection->close();
    }
  } goodbye;
  const auto client = this->newClient();
  client->addConnectStatusListener(&goodbye);
  client->connect(this->transport.address());
  EXPECT_EQ(this->host.recorder.log.wait(1).front(), "1:goodbye");
  client->removeConnectStatusListener(&goodbye);
}

TYPED_TEST(ConnectionTest, ATimedSendCutsOffAPeerThatDoesNotRead) {
  const auto peer = this->rawPeer();
  StatusRecorder status;
  const auto server_side = this->host.client(0);
  server_side->addConnectStatusListener(&status);
  // The peer never reads, and 16 MiB do not fit into the socket's buffers, so this send cannot
  // finish.
  const DataBuffer large(16 << 20);
  // Part of the frame may have left already, and anything sent after a torn frame would be
  // misread. That is why the connection ends together with the timeout.
  EXPECT_FALSE(server_side->sendTimed(1, large, 50));
  EXPECT_FALSE(server_side->isConnected());
  EXPECT_FALSE(server_side->send(1, {}));
  // Waits for "disconnected", so that the listener has been called before it is removed.
  status.log.wait(1);
  server_side->removeConnectStatusListener(&status);
}

TYPED_TEST(ConnectionTest, ATimedSendKeepsItsLimitWhileTheIoThreadIsBusy) {
  const auto peer = this->rawPeer();
  const auto server_side = this->host.client(0);
  std::promise<void> sender_is_back;
  // Occupies the server's I/O thread, so the sending thread has to keep the limit of 50 ms by
  // itself.
  asio::post(this->server_context->ioContext(), [&] { sender_is_back.get_future().wait_for(kPatience); });
  const DataBuffer large(16 << 20);
  const auto begin = std::chrono::steady_clock::now();
  EXPECT_FALSE(server_side->sendTimed(1, large, 50));
  // A sendTimed that depended on the I/O thread would come back only after the full kPatience;
  // half of it tells the two apart without being sensitive to a slow machine.
  EXPECT_LT(std::chrono::steady_clock::now() - begin, kPatience / 2);
  sender_is_back.set_value();
}

TYPED_TEST(ConnectionTest, SendsOnTheIoThread) {
  // onConnected runs on the I/O thread. A timed send refuses to work there and throws, while a
  // blocking one has to write by itself, as waiting for that thread would be waiting for itself.
  struct Sender : ConnectStatusListener {
    void onConnected(const std::shared_ptr<Connection>& connection) override {
      try {
        connection->sendTimed(1, {}, 1000);
      } catch (const std::runtime_error& error) {
        log.add(error.what());
      }
      const DataBuffer large(5'000'000, 'x');
      log.add(connection->sendBlocking(1, large) ? "sent" : "lost");
    }
    Log log;
  } sender;
  const auto client = this->newClient();
  client->addConnectStatusListener(&sender);
  client->connect(this->transport.address());
  EXPECT_EQ(sender.log.wait(2), (std::vector<std::string>{"implSendTimed cannot be called from ASIO thread", "sent"}));
  // 5'000'000 bytes and the "1:" of the Recorder. It is the first message to arrive, so the
  // refused timed send has put nothing on the wire.
  EXPECT_EQ(this->host.recorder.log.wait(1).front().size(), 5'000'002u);
  client->close();
  client->removeConnectStatusListener(&sender);
}

// --- Executors

TYPED_TEST(ConnectionTest, AnExecutorDeliversInOrderOnItsOwnThread) {
  struct Worker : MessageObserver {
    void onMessage(const std::shared_ptr<Connection>& connection, uint16_t, const DataView& payload) override {
      // A wait for the I/O thread is no problem here.
      connection->sendBlocking(1, {});
      log.add(text(payload));
      threads.insert(std::this_thread::get_id());
    }
    std::set<std::thread::id> threads;
    Log log;
  } worker;
  const auto client = this->newClient();
  client->addMessageObserver(2, &worker);
  client->addMessageObserver(3, &worker);
  client->setExecutor(2, 99);  // before the connect, and two types on one executor
  client->setExecutor(3, 99);
  ASSERT_TRUE(client->connectBlocking(this->transport.address()));
  const auto server_side = this->host.client(0);
  std::vector<std::string> expected;
  for (int i = 0; i < 200; ++i) {
    expected.push_back(std::to_string(i));
    // Types 2 and 3 alternate, and their common order must survive because they share an executor.
    server_side->send(2 + i % 2, view(expected.back()));
  }
  EXPECT_EQ(worker.log.wait(200), expected);
  client->clearExecutor(2);
  client->clearExecutor(3);
  EXPECT_EQ(worker.threads.size(), 1u);
  EXPECT_FALSE(worker.threads.contains(this->client_context->threadId()));
  client->close();
}

// The I/O thread joins the executor while its handler waits for the I/O thread in every possible way.
TYPED_TEST(ConnectionTest, ADisconnectReleasesHandlersThatWait) {
  struct Waiter : MessageObserver {
    void onMessage(const std::shared_ptr<Connection>& connection, uint16_t, const DataView&) override {
      ++entered;
      while (connection->isConnected()) {
        // The server has no observer for type 9 and answers with nothing, so the loop keeps
        // turning until the connection ends.
        connection->request(9, {}).get();
        connection->sendBlocking(1, {});
        connection->sendTimed(1, {}, 1000);
        connection->addMessageObserver(8, this);
        connection->removeMessageObserver(8, this);
      }
      EXPECT_FALSE(connection->sendBlocking(1, {}));
      connection->close();
    }
    std::atomic<int> entered{0};
  } waiter;
  const auto client = this->newClient();
  client->addMessageObserver(2, &waiter);
  client->setExecutor(2, 1);
  // The same client connects again each time and keeps its observer and executor. Many rounds make
  // the close hit the handler in different calls.
  for (int round = 1; round <= 50; ++round) {
    ASSERT_TRUE(client->connectBlocking(this->transport.address()));
    // Host keeps closed connections too, so each round finds its own one at round - 1.
    this->host.client(round - 1)->send(2, {});
    ASSERT_TRUE(eventually([&] { return waiter.entered == round; }));
    // Called while the handler is surely in its loop; it has to return although that handler may
    // be waiting for the I/O thread.
    client->close();
    ASSERT_FALSE(client->isConnected());
    // Each round leaves "connected" and "disconnected", so waiting for 2 * round lines lets the
    // server finish before the next one begins.
    ASSERT_TRUE(eventually([&] { return this->host.log.lines().size() == 2u * round; }));
  }
}

// --- What differs between the transports

TEST(TCPAsioConnection, NamesItsPeer) {
  const auto context = startedContext();
  Tcp transport(context);
  transport.server->start();
  const auto client = std::make_shared<TCPAsioConnection>(context);
  EXPECT_EQ(client->getAddress(), "tcp:unconnected");
  EXPECT_STREQ(client->getTransportName(), "tcp");
  ASSERT_TRUE(client->connectBlocking(transport.address()));
  EXPECT_EQ(client->getAddress(), "tcp:127.0.0.1:" + std::to_string(transport.address().port()));
  client->close();
  EXPECT_EQ(client->getAddress(), "tcp:unconnected");
}

TEST(TCPAsioConnection, ResolvesHosts) {
  // This context is never started, so resolving must do its work on the calling thread.
  const auto context = std::make_shared<AsioContext>();
  EXPECT_EQ(resolveEndpoint(context, "127.0.0.1", 12345),
            asio::ip::tcp::endpoint(asio::ip::address_v4::loopback(), 12345));
  EXPECT_TRUE(resolveEndpoint(context, "localhost", 80)->address().is_loopback());
  try {
    resolveEndpoint(context, std::string(70, 'x'), 80);  // no label of a name is that long: nobody is asked
    ADD_FAILURE();
  } catch (const std::system_error& error) {
    EXPECT_EQ(std::string(error.what()).substr(0, 9), "resolve: ");
  }
}

TEST(LocalAsioConnection, RefusesAPathThatIsTooLong) {
  const auto context = startedContext();
  const auto client = std::make_shared<LocalAsioConnection>(context);
  // A local address has room for 108 bytes on Linux including the final zero, so 108 characters
  // are one too many, and 107 fit but lead to nobody.
  EXPECT_THROW(client->connect(std::string(108, 'x')), std::system_error);
  // The refusal leaves no socket open behind it, and the same client can try again.
  EXPECT_EQ(client->nativeHandle(), -1);
  EXPECT_FALSE(client->connectBlocking(std::string(107, 'x')));
  EXPECT_EQ(client->getAddress(), "local");
}

}  // namespace
}  // namespace vek::net
