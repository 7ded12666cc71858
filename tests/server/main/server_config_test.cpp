#include "server/main/ServerConfig.h"

#include <gtest/gtest.h>

// As a number, 70000 comes out as 70000 - 65536 = 4464; as a string it stops at 65535. Fractions
// are cut off, so 12.9 gives 12, and a null gives 0 instead of the default 10.
TEST(ServerConfig, TakesOnlyWhatTheFileHolds) {
  const struct {
    const char* document;
    zell::ServerConfig expected;
  } cases[] = {
      {"null", {"127.0.0.1", 12345, 10, ""}},
      {"[1]", {"127.0.0.1", 12345, 10, ""}},
      {R"({"zell_server_config":[1]})", {"127.0.0.1", 12345, 10, ""}},
      {R"({"port":1})", {"127.0.0.1", 12345, 10, ""}},
      {R"({"zell_server_config":{"port":"2000","num_ports":3}})", {"127.0.0.1", 2000, 3, ""}},
      {R"({"zell_server_config":{"ip_address":"::1","pipe_name":"/run/zell"}})", {"::1", 12345, 10, "/run/zell"}},
      {R"({"zell_server_config":{"port":70000,"num_ports":12.9}})", {"127.0.0.1", 4464, 12, ""}},
      {R"({"zell_server_config":{"port":"http","num_ports":-1.5}})", {"127.0.0.1", 0, 0, ""}},
      {R"({"zell_server_config":{"port":"70000","num_ports":null}})", {"127.0.0.1", 65535, 0, ""}},
  };
  for (const auto& [text, expected] : cases) {
    zell::JsonValue document;
    ASSERT_TRUE(zell::JsonValue::Parse(text, document)) << text;
    zell::ServerConfig config;
    config.Apply(document);
    EXPECT_EQ(config.ip_address, expected.ip_address) << text;
    EXPECT_EQ(config.port, expected.port) << text;
    EXPECT_EQ(config.num_ports, expected.num_ports) << text;
    EXPECT_EQ(config.pipe_name, expected.pipe_name) << text;
  }
}
