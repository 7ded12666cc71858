/*
 * Checks how a server address is put together from a configuration file and an application's JSON,
 * and which ports result from a base and a count. Both tests go through tables of input and
 * expected result; fields that a case leaves out must have their defaults.
 */
#include "client/transport/ServerAddress.h"

#include <gtest/gtest.h>

#include <fstream>

#include "tests/TemporaryDirectory.h"

namespace zell {
namespace {

TEST(ServerAddress, ComesFromTheFileAndTheApplication) {
  // Values are converted where possible: "12400" becomes a number, 2.9 becomes 2 and the host 5
  // becomes text. In the last case the application's pipe name replaces the file's, while the
  // file's host stays.
  const struct {
    const char* file;
    const char* application;
    ServerAddress expected;
  } cases[] = {
      {"", "", {}},
      {"[5]", "no JSON", {}},
      {R"({"tracking_server_port": "12400", "tracking_server_num_ports": 2.9})",
       "",
       {.base_port = 12400, .port_count = 2}},
      {R"({"tracking_server_ip": 5})", "{}", {.host = "5"}},
      {R"({"tracking_server_pipe_name": "a"})", "", {.pipe_name = "a", .is_default_pipe = false}},
      {R"({"tracking_server_pipe_name": "a", "tracking_server_ip": "h"})",
       R"({"tracking_server_pipe_name": "b", "tracking_server_num_ports": 3})",
       {.host = "h", .pipe_name = "b", .is_default_pipe = false}},
  };
  const TemporaryDirectory directory;
  const std::filesystem::path path = directory.path() / "client_config.json";
  for (const auto& test : cases) {
    // The temporary stream closes at the end of the statement, so the text is in the file before
    // it's read.
    std::ofstream(path) << test.file;
    JsonValue application;
    JsonValue::Parse(test.application, application);
    EXPECT_EQ(ServerAddress::Read(path, application), test.expected) << test.file << test.application;
  }
  EXPECT_EQ(ServerAddress::Read(directory.path() / "missing", {}), ServerAddress());
}

TEST(ServerAddress, KeepsToPortsThatExist) {
  // Only ports from 1 to 65535 count: 65530 with 10 leaves six, and -5 with 10 covers -5 to 4,
  // which leaves 1 to 4.
  const struct {
    int32_t base, count;
    int64_t first, size;
  } cases[] = {{12345, 10, 12345, 10},
               {65530, 10, 65530, 6},
               {70000, 10, 70000, 0},
               {-5, 10, 1, 4},
               {1, INT32_MAX, 1, 65535},
               {12345, 0, 12345, 0},
               {INT32_MAX, INT32_MAX, INT32_MAX, 0}};
  for (const auto& test : cases) {
    const auto ports = ServerAddress{.base_port = test.base, .port_count = test.count}.Ports();
    EXPECT_EQ(ports.first, test.first) << test.base;
    EXPECT_EQ(ports.size(), test.size) << test.base;
  }
}

}  // namespace
}  // namespace zell
