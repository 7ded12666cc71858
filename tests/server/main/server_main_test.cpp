/*
 * Takes a server through construction, repeated starts and stops, and its callback loop. The suite
 * makes one temporary directory and points the configuration and log variables at it before the
 * first test constructs a server.
 */
#include "server/main/ServerMain.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <vector>

#include "tests/ScopedEnvironment.h"
#include "tests/TemporaryDirectory.h"

namespace {

class ServerMainTest : public testing::Test {
 protected:
  // The configuration directory is fixed with its first use, so all tests share one.
  static void SetUpTestSuite() {
    directory_ = std::make_unique<TemporaryDirectory>();
    // Nothing here creates "settings"; the first test expects it, with "crashes" below it, once a
    // server is constructed.
    setenv("LIBVESK_CONFIG_DIR", (directory_->path() / "settings").c_str(), 1);
    setenv("LIBVESK_LOGDIR", directory_->path().c_str(), 1);
  }
  static void TearDownTestSuite() { directory_.reset(); }

  static std::unique_ptr<TemporaryDirectory> directory_;
};

std::unique_ptr<TemporaryDirectory> ServerMainTest::directory_;

}  // namespace

TEST_F(ServerMainTest, StartsAgainAfterAStop) {
  zell::ServerMain server({});
  EXPECT_TRUE(std::filesystem::is_directory(directory_->path() / "settings" / "crashes"));
  EXPECT_FALSE(server.IsRunning());
  server.Stop();
  for (int turn = 0; turn < 2; ++turn) {
    // The second call of each pair must change nothing, and the second turn needs a stopped server
    // to start again.
    server.Start();
    server.Start();
    EXPECT_TRUE(server.IsRunning());
    server.Stop();
    server.Stop();
    EXPECT_FALSE(server.IsRunning());
  }
}

TEST_F(ServerMainTest, MainLoopRunsTheRegisteredCallbacksInOrder) {
  zell::ServerMain server({});
  std::vector<int> calls;
  server.RegisterCallback([&] { calls.push_back(1); });
  const uint32_t second = server.RegisterCallback([&] { calls.push_back(2); });
  server.RegisterCallback([&] { calls.push_back(3); });
  server.RunCallbacks();
  server.UnregisterCallback(second);
  // An id that belongs to none of these callbacks must leave the others registered, so the second
  // run adds 1 and 3.
  server.UnregisterCallback(12345);
  server.RunCallbacks();
  EXPECT_THAT(calls, testing::ElementsAre(1, 2, 3, 1, 3));
}
