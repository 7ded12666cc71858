// What an application learns about the server, which is played by a control server with prepared answers.
#include <gmock/gmock.h>

#include <map>

#include "ZellC.h"
#include "server/control_server/BroadcastServerHost.h"
#include "tests/CapturedLog.h"
#include "tests/FreePort.h"
#include "tests/SettingsDirectory.h"
#include "tests/WebsocketPeer.h"

namespace {

// Runs a real control server inside the test and lets ZellGetServerStatus ask it, with the answers
// taken from a map of JSON texts. The settings file tells the client which port to use, so it is
// written during setup, before the first question. `ask` replaces both payloads before each call,
// and the handler picks one by the type of the request.
struct Answers : IMessageHandler {
  std::map<std::string, std::string> payloads;  // by type; without one the answer has no payload

  std::optional<DiagnosticMessage> HandleMessage(const DiagnosticMessage& request) override {
    // The answer starts as a copy of the request, so it keeps the type that was asked for.
    DiagnosticMessage answer = request;
    zell::JsonValue payload;
    if (zell::JsonValue::Parse(payloads[request.GetType()], payload)) answer.SetPayload(payload);
    return answer;
  }
};

class ServerStatus : public testing::Test {
 protected:
  void SetUp() override {
    settings_directory.write("hand_tracker_config.json",
                             R"({"broadcast_server_port": ")" + std::to_string(port) + R"("})");
    // The test shares ownership of the handler, which lets it change the payloads while the server
    // is running.
    host.RegisterMessageHandler(answers);
    host.Start("127.0.0.1", std::to_string(port));
  }
  eZellResult ask(const std::string& info, const std::string& devices) {
    answers->payloads = {{"GetServerInfo", info}, {"GetDevices", devices}};
    return ZellGetServerStatus(500, &status);
  }

  const uint16_t port = test_support::free_port();
  std::shared_ptr<Answers> answers = std::make_shared<Answers>();
  BroadcastServerHost host;
  ZellServerStatus* status = nullptr;
};

TEST_F(ServerStatus, StaysUntilItIsReleased) {
  ASSERT_EQ(ask(R"({"server_version": "v6"})",
                R"([{"serial_number": "S1", "type": "A"}, {"serial_number": 2, "type": "B"}])"),
            eZellResult_Success);
  // The first status is kept unreleased while a second is fetched, as each must have memory of its
  // own.
  ZellServerStatus* first = status;
  ASSERT_EQ(ask(R"({"server_version": 7})", "[]"), eZellResult_Success);
  // The version was sent as a number and arrives as text, as does the serial number 2 further
  // down.
  EXPECT_STREQ(status->server_version, "7");
  EXPECT_EQ(status->device_count, 0u);
  EXPECT_EQ(ZellReleaseServerStatus(status), eZellResult_Success);
  // A second release must be recognised and refused.
  EXPECT_EQ(ZellReleaseServerStatus(status), eZellResult_InvalidArgument);

  EXPECT_STREQ(first->server_version, "v6");
  ASSERT_EQ(first->device_count, 2u);
  EXPECT_STREQ(first->devices[0].type, "A");
  EXPECT_STREQ(first->devices[1].serial, "2");
  EXPECT_EQ(ZellReleaseServerStatus(first), eZellResult_Success);
}

TEST_F(ServerStatus, SaysWhatIsWrongWithAnAnswer) {
  const std::string info = R"({"server_version": "v6"})";
  const struct {
    std::string info, devices;
    eZellResult result;
    const char* log;
  } cases[] = {
      {"", "[]", eZellResult_NotAvailable, nullptr},
      {"[1]", "[]", eZellResult_InternalError, "Missing server info fields, got: [1]"},
      {info, "", eZellResult_NotAvailable, nullptr},
      {info, "{}", eZellResult_InternalError, "Unexpected payload format, got: {}"},
      {info, R"([{"serial_number":"S1","type":"A"},{"type":"B"}])", eZellResult_InternalError,
       R"(Missing device fields, got: {"type":"B"})"},
  };
  for (const auto& [server_info, devices, result, line] : cases) {
    // A new log for each case keeps a line from an earlier one from satisfying the check.
    CapturedLog log;
    EXPECT_EQ(ask(server_info, devices), result);
    // Without an expected line the log is not looked at.
    if (line) {
      EXPECT_THAT(log.messages(), testing::Contains(line));
    }
  }
  // None of the failed calls may have set the pointer, which was null from the start.
  EXPECT_EQ(status, nullptr);
  EXPECT_EQ(ZellGetServerStatus(500, nullptr), eZellResult_InvalidArgument);
}

}  // namespace
