// A client written without this library, from the description of the frames alone.
#include <cstdlib>

#include "tests/wire/net/Support.h"

namespace vek::net {
namespace {

template <class Transport>
struct IndependentClientTest : NetTest<Transport> {};
TYPED_TEST_SUITE(IndependentClientTest, Transports);

std::string argument(const std::string& path) {
  return path;
}
// A TCP client gets the port alone, as decimal text, where the other overload passes on a path.
std::string argument(const asio::ip::tcp::endpoint& endpoint) {
  return std::to_string(endpoint.port());
}

TYPED_TEST(IndependentClientTest, SpeaksTheSameFrames) {
  struct Greeter : ServerListener, MessageObserver {
    void onClientConnected(const std::shared_ptr<Server>&, const std::shared_ptr<Connection>& connection) override {
      connection->addMessageObserver(9, this);
    }
    void onMessage(const std::shared_ptr<Connection>& connection, uint16_t, const DataView&) override {
      connection->send(4, {});
      // 300 is 0x12C, so the length takes more than one byte and its byte order matters to the
      // script.
      connection->send(2, view(std::string(300, 'z')));
      // Only stored here; the test collects the reply after the script has ended.
      reply = connection->request(1, view("who?"));
    }
    std::future<DataBuffer> reply;
  } greeter;
  this->transport.server->addListener(&greeter);
  const std::string command =
      "python3 " ZELL_TEST_FOLDER "/independent_client.py " + argument(this->transport.address());
  // Blocks until the script exits, and any status but zero fails the test.
  EXPECT_EQ(std::system(command.c_str()), 0);
  this->host.log.wait(2);
  EXPECT_EQ(this->host.recorder.log.lines(), std::vector<std::string>{"1:hello"});
  // The future stays invalid unless a type 9 message arrived, and get() on it would be undefined,
  // so the test must end here.
  ASSERT_TRUE(greeter.reply.valid());
  EXPECT_EQ(text(greeter.reply.get()), "it is me");
  this->transport.server->removeListener(&greeter);
}

}  // namespace
}  // namespace vek::net
