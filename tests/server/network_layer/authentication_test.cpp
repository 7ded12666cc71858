/*
 * Checks what a client is told when it introduces itself, and what the client layer and the log
 * hear of it. The fixture holds one request of the right type; a test fills in its fields through
 * introduction() and sends it over a raw peer. Three messages come back in a fixed order: the
 * answer, the device list and the policy flags.
 */
#include "tests/CapturedLog.h"
#include "tests/server/network_layer/Support.h"

namespace zell {
namespace {

using testing::Contains;
using testing::HasSubstr;

// The request lives as long as the test, so a field set for one row stays set for the next unless
// it is overwritten.
struct AuthenticationTest : NetworkLayerTest {
  Message::Request request;
  AuthenticationTest() { request.set_type(Message::RequestTypeScope::Authenticate); }
  Message::AuthenticateRequest& introduction() { return *request.mutable_authenticate(); }
};

// Of these rows, those with three numbers and a leading 3 are accepted; blanks and trailing text
// do no harm. Calibrations go by a separate rule: "3.0.0" is accepted without them, while "4.0.0"
// is refused and still gets them.
TEST_F(AuthenticationTest, TheProtocolVersionDecidesWhatAClientGets) {
  const struct {
    const char* version;
    int status;
    bool calibrations;
  } cases[] = {{"3.0.0", 0, false},  {"3.1.0", 0, true}, {" 3. 2.5 beta", 0, true}, {"4.0.0", -1, true},
               {"2.9.9", -1, false}, {"3.1", -1, false}, {"", -1, false},           {"99999999999.1.1", -1, false}};
  for (const auto& [version, status, calibrations] : cases) {
    SCOPED_TRACE(version);
    Peer peer(address());
    introduction().set_protocol_version(version);
    peer.send(request);
    const Message::Response answer = peer.receive().response();
    EXPECT_EQ(answer.status(), status);
    EXPECT_GT(answer.authenticate().client_id(), 0u);
    EXPECT_EQ(answer.authenticate().software_version(), "6.2.0");
    EXPECT_FALSE(answer.authenticate().has_heartbeat());
    // Also a client that was refused is served.
    EXPECT_EQ(peer.receive().event().devices().devices(0).has_calibration(), calibrations);
  }
}

// One connection introduces itself five times and remains client 1. A name that is a number is
// passed on as text, and metadata that is no object, is malformed or lacks the name gives no
// headset line.
TEST_F(AuthenticationTest, TheClientLayerHearsOfTheClientFirst) {
  const struct {
    const char* metadata;
    const char* name;
  } cases[] = {{R"({"headset_name": "Visor"})", "Visor"},
               {R"({"headset_name": 7})", "7"},
               {R"({"name": "Visor"})", nullptr},
               {"[1]", nullptr},
               {"{", nullptr}};
  Peer peer(address());
  // The log keeps growing over the rows; this is where the lines of the current one begin.
  size_t seen = 0;
  for (const auto& [metadata, name] : cases) {
    SCOPED_TRACE(metadata);
    introduction().set_metadata(metadata);
    introduction().set_capabilities(2);
    introduction().set_origin(Message::CoordinateOriginScope::CamZero);
    peer.send(request);
    EXPECT_EQ(peer.receive().response().type(), Message::ResponseTypeScope::Authenticate);
    // The device list and the policy flags. The layer notes its line before it queues either of
    // them, so after both are read the log is complete and needs no waiting.
    peer.receive();
    peer.receive();
    // Capabilities of 2 turn on fiducials without multi-device awareness, and CamZero turns off
    // the device center.
    std::vector<std::string> expected{"1 connected: multi false, fiducials true, device center false"};
    if (name) expected.push_back(std::string("1 headset ") + name);
    expected.insert(expected.end(), {"1 devices?", "1 policy of all: +0 -0"});
    const auto lines = layer.log.lines();
    EXPECT_EQ(std::vector(lines.begin() + static_cast<ptrdiff_t>(seen), lines.end()), expected);
    seen = lines.size();
  }
}

TEST_F(AuthenticationTest, AnUnknownOriginChangesNothing) {
  CapturedLog log;
  Peer peer(address());
  introduction().set_protocol_version("3.1.0");
  // Written as raw wire bytes, not through the setter for the enum. The server is expected to
  // report the value 2 and to keep the device center.
  introduction().mutable_unknown_fields()->append("\x70\x02");
  peer.send(request);
  for (int i = 0; i < 3; ++i) peer.receive();
  EXPECT_THAT(layer.log.lines(), Contains(HasSubstr("device center true")));
  const auto messages = log.messages();
  EXPECT_THAT(messages, Contains("Client request origin 2 is not supported"));
  EXPECT_THAT(messages, Contains("Client authenticated with protocol version 3.1.0, software version: , "
                                 "app name: <Unknown>, origin: device center"));
}

}  // namespace
}  // namespace zell
