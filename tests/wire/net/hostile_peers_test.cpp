// Peers that do not behave must not cost the others anything.
#include <fstream>

#include "tests/wire/net/Support.h"

namespace vek::net {
namespace {

size_t resident_megabytes() {
  size_t total, resident;
  std::ifstream("/proc/self/statm") >> total >> resident;
  return resident * sysconf(_SC_PAGESIZE) >> 20;
}

template <class Transport>
struct HostilePeersTest : NetTest<Transport> {
  // Writes without ever reading, until nothing more is taken for a while.
  static size_t flood(typename Transport::Socket& peer, const std::string& bytes, size_t limit) {
    peer.non_blocking(true);
    size_t written = 0;
    std::error_code error;
    for (int idle = 0; idle < 50 && written < limit;) {
      const size_t count = peer.write_some(asio::buffer(bytes) + written % bytes.size(), error);
      written += count;
      if (error && error != asio::error::would_block) break;
      if (count > 0) {
        idle = 0;
      } else {
        ++idle;
        std::this_thread::sleep_for(1ms);
      }
    }
    return written;
  }
};
TYPED_TEST_SUITE(HostilePeersTest, Transports);

TYPED_TEST(HostilePeersTest, AreCutOffForAnImpossibleLengthOnly) {
  auto greedy = this->rawPeer();
  asio::write(greedy, asio::buffer("\1\1\0\0\xFF\xFF\xFF\xFF", 8));
  char byte;
  std::error_code error;
  asio::read(greedy, asio::buffer(&byte, 1), error);
  EXPECT_EQ(error, asio::error::eof);

  // An unknown version is skipped whole, a reply nobody waits for as well; the stream stays in step.
  auto odd = this->rawPeer();
  const std::string frames = std::string("\2\1\0\0\3\0\0\0abc", 11) + std::string("\1\xFF\xFF\x80\1\0\0\0r", 9) +
                             std::string("\1\1\0\0\2\0\0\0ok", 10);
  for (const char c : frames) asio::write(odd, asio::buffer(&c, 1));
  EXPECT_EQ(this->host.recorder.log.wait(1).front(), "1:ok");
}

// Requests whose replies nobody reads: the server stops reading, serves the others and keeps its size.
TYPED_TEST(HostilePeersTest, DoNotHoldUpTheOthersNorFillTheMemory) {
  const auto client = this->connectedClient();
  std::string requests;
  for (int i = 0; i < 1000; ++i) requests += std::string("\1\1\0\1\4\0\0\0ping", 12);
  const size_t before = resident_megabytes();

  std::vector<typename TypeParam::Socket> peers;
  for (int i = 0; i < 20; ++i) {
    peers.push_back(this->rawPeer());
    asio::write(peers.back(),
                asio::buffer("\1\1\0\0\0\0\0\4", i % 2 ? 8 : 5));  // 64 MiB that never come, half a header
  }
  size_t taken = 0;
  for (int i = 0; i < 4; ++i) {
    peers.push_back(this->rawPeer());
    taken = this->flood(peers.back(), requests, 1u << 30);
    EXPECT_LT(taken, 1u << 30);
  }
  for (int i = 0; i < 100; ++i) ASSERT_EQ(text(client->requestTimed(1, view("served"), 60'000)), "served");
  EXPECT_LT(resident_megabytes(), before + (kSanitized ? 2000 : 40));

  // One that reads after all gets every reply.
  std::string reply(12, '\0');
  peers.back().non_blocking(false);
  for (size_t i = 0; i < taken / reply.size(); ++i) {
    asio::read(peers.back(), asio::buffer(reply));
    ASSERT_EQ(reply, std::string("\1\xFF\xFF\x81\4\0\0\0ping", 12));
  }
  this->transport.server->stop();  // whatever they do
}

// All in one packet, as much as the server reads at once: whoever asks meanwhile is answered in between.
TYPED_TEST(HostilePeersTest, ThatSendALotAtOnceLeaveTheOthersTheirTurn) {
  struct Slow : ServerListener, MessageObserver {
    void onClientConnected(const std::shared_ptr<Server>&, const std::shared_ptr<Connection>& connection) override {
      connection->addMessageObserver(2, this);
    }
    void onMessage(const std::shared_ptr<Connection>&, uint16_t, const DataView&) override {
      ++messages;
      std::this_thread::sleep_for(1ms);
    }
    std::atomic<int> messages{0};
  } slow;
  constexpr int kMessages = 1000;
  this->transport.server->addListener(&slow);
  const auto client = this->connectedClient();
  std::string packet;
  for (int i = 0; i < kMessages; ++i) packet += std::string("\1\2\0\0\0\0\0\0", 8);
  auto peer = this->rawPeer();
  asio::write(peer, asio::buffer(packet));
  EXPECT_TRUE(eventually([&] { return slow.messages > 0; }));
  EXPECT_EQ(text(client->request(1, view("served")).get()), "served");
  EXPECT_LT(slow.messages, kMessages / 2);
  this->transport.server->stop();
  this->transport.server->removeListener(&slow);
}

// Little requests for large replies, all in one packet: the next one is answered when the peer has taken the last ones.
constexpr size_t kReply = 1'000'000;
constexpr int kRequests = 60;

TYPED_TEST(HostilePeersTest, GetNoMoreRepliesThanTheyTake) {
  struct Generous : ServerListener, MessageObserver {
    void onClientConnected(const std::shared_ptr<Server>&, const std::shared_ptr<Connection>& connection) override {
      connection->setRequestObserver(2, this);
    }
    void onRequest(const std::shared_ptr<Connection>&, uint16_t, const DataView&, DataBuffer& reply) override {
      reply.resize(kReply);
      ++answers;
    }
    std::atomic<int> answers{0};
  } generous;
  this->transport.server->addListener(&generous);
  std::string requests;
  for (int i = 0; i < kRequests; ++i) requests += std::string("\1\2\0\1\0\0\0\0", 8);
  auto peer = this->rawPeer();
  asio::write(peer, asio::buffer(requests));
  EXPECT_TRUE(eventually([&] { return generous.answers > 0; }));
  std::this_thread::sleep_for(50ms);
  EXPECT_LT(generous.answers, kRequests / 2);
  DataBuffer replies(kRequests * (8 + kReply));
  EXPECT_EQ(asio::read(peer, asio::buffer(replies)), replies.size());
  EXPECT_EQ(generous.answers, kRequests);
  peer.close();
  this->transport.server->removeListener(&generous);
}

}  // namespace
}  // namespace vek::net
