// Settings stores that share a file with other writers.
#include "foundation/config/Config.h"

#include <gtest/gtest.h>

#include <functional>
#include <thread>
#include <vector>

#include "foundation/config/SettingsFile.h"
#include "tests/TemporaryDirectory.h"

namespace zell {
namespace {

namespace fs = std::filesystem;
using Hash = JsonValue::Hash;

// Gives each test a fresh directory and the path of a settings file in it, which doesn't exist
// until something writes it.
class SettingsTest : public testing::Test {
 protected:
  std::string read(const fs::path& path) const { return directory_.read(path); }

  // Returns the message of the runtime_error that the action throws, or an empty string if it
  // throws nothing. Other exceptions pass through to the test.
  static std::string error_of(const std::function<void()>& action) {
    try {
      action();
    } catch (const std::runtime_error& error) {
      return error.what();
    }
    return "";
  }

  // Must stay declared before file_, whose initialiser asks it for the path.
  const TemporaryDirectory directory_;
  const fs::path file_ = directory_.path() / "settings.json";
};

using ConfigTest = SettingsTest;

TEST_F(ConfigTest, WritesTheFileWithTheFirstChange) {
  Config config(file_);
  // Nothing has changed yet, so this commit must not create a file.
  config.commit();
  EXPECT_FALSE(fs::exists(file_));
  config.Set("port", 1024);
  config.Set("ip", "a/b");
  // Keys are sorted, though "port" was set first, and the slash is escaped. The file is complete
  // after each Set, without a commit.
  EXPECT_EQ(read(file_), "{\n  \"ip\": \"a\\/b\",\n  \"port\": 1024\n}");
  EXPECT_FALSE(config.IsDirty());

  const Config again(file_);
  // A stored value is converted to the type that is asked for: 1024 reads as text, as a float and,
  // not being zero, as true. The fallback counts only for a missing key.
  EXPECT_EQ(again.GetString("port", "none"), "1024");
  EXPECT_EQ(again.GetString("missing", "none"), "none");
  EXPECT_EQ(again.Get("port", 0.5f), 1024.0f);
  EXPECT_EQ(again.Get("port", false), true);
  EXPECT_EQ(again.Get("missing", true), true);
  EXPECT_EQ(again.Get("ip", JsonValue()), "a/b");
  EXPECT_EQ(again.Find("missing"), std::nullopt);
}

TEST_F(ConfigTest, StoresAndOtherWritersOfOneFileLoseNothing) {
  constexpr int writers = 4, changes = 25;
  // Names the same file by a detour through "..", so the two stores can't rely on equal path texts
  // to notice that they share it.
  Config first(file_), second(directory_.path() / "../" / directory_.path().filename() / "settings.json");
  std::vector<std::thread> threads;
  for (int writer = 0; writer < writers; ++writer) {
    threads.emplace_back([&, writer] {
      for (int i = 0; i < changes; ++i) {
        const std::string key = std::to_string(writer) + "/" + std::to_string(i);
        // Writer 0 changes the file directly, writer 1 has a store of its own, and writers 2 and 3
        // share one. That covers rivals with and without a store as well as two threads in a
        // single store.
        if (writer == 0) {
          ChangeSettingsFile(file_, [&](Hash& settings) { return settings.emplace(key, i).second; });
        } else {
          (writer == 1 ? first : second).Set(key, i);
        }
      }
    });
  }
  for (std::thread& thread : threads) thread.join();
  JsonValue settings;
  EXPECT_TRUE(JsonValue::Parse(read(file_), settings));
  // The keys differ by writer and number, so 4 * 25 = 100 must remain. A writer that put back an
  // outdated copy of the file would leave fewer.
  EXPECT_EQ(settings.GetHash().size(), size_t{writers * changes});
}

TEST_F(ConfigTest, KeepsACopyOfADamagedFile) {
  const std::string damaged = "{\"port\": 1024, \"ip\": }";
  directory_.write("settings.json", damaged);
  Config config(file_);
  EXPECT_EQ(config.GetString("port", "none"), "none");
  // Reading alone leaves the damaged file as it is. The first change moves its text to the ".bad"
  // file and starts anew, without saving the readable "port".
  EXPECT_EQ(read(file_), damaged);
  config.Set("a", 1);
  EXPECT_EQ(read(file_), "{\n  \"a\": 1\n}");
  EXPECT_EQ(read(file_.string() + ".bad"), damaged);
}

TEST_F(ConfigTest, AFailedChangeIsReportedOnce) {
  Config config(file_);
  config.Set("a", 1);
  // With its directory gone the file can't be written. The store still keeps "b" in memory and no
  // longer counts as dirty, so the later commit does not report the failure again.
  fs::remove_all(directory_.path());
  EXPECT_EQ(error_of([&] { config.Set("b", 2); }), "failed to open: " + file_.string());
  EXPECT_EQ(config.GetString("b", ""), "2");
  EXPECT_FALSE(config.IsDirty());
  EXPECT_NO_THROW(config.commit());

  // A file that is there but cannot be read is no reason to start from nothing.
  fs::create_directories(file_);
  EXPECT_EQ(error_of([&] { config.Set("c", 3); }), "failed to open: " + file_.string());
  // Unlike "b" above, a change that failed because the file could not be read is not kept in
  // memory.
  EXPECT_EQ(config.Find("c"), std::nullopt);
}

TEST_F(ConfigTest, AnEmptyPathKeepsSettingsInMemory) {
  Config config{fs::path()};
  config.Set("a", 1);
  config.Set("b", 2);
  config.save();
  EXPECT_EQ(config.Get("a", 0) + config.Get("b", 0), 3);
}

using SettingsFile = SettingsTest;

TEST_F(SettingsFile, IsWrittenOnlyWhenTheChangeSaysSo) {
  // In these three calls the result is true only where the file already existed; it does not say
  // whether the change was written.
  EXPECT_FALSE(ChangeSettingsFile(file_, [](Hash&) { return false; }));
  EXPECT_FALSE(fs::exists(file_));
  const auto set_a = [](Hash& settings) { return settings["a"] = 1, true; };
  EXPECT_FALSE(ChangeSettingsFile(file_, set_a, DamagedSettings::Refuse, {}));
  // Returning false discards the change: the hash was cleared, but the file keeps its "a".
  EXPECT_TRUE(ChangeSettingsFile(file_, [](Hash& settings) { return settings.clear(), false; }));
  EXPECT_EQ(read(file_), "{\"a\":1}");
}

TEST_F(SettingsFile, CanRefuseADamagedFile) {
  const auto set_a = [](Hash& settings) { return settings["a"] = 1, true; };
  // Valid JSON that is not an object, an empty file and an unfinished object all count as damaged.
  // Refusing leaves the file as it was and makes no ".bad" copy.
  for (const char* damaged : {"[1]", "", "{"}) {
    directory_.write("settings.json", damaged);
    EXPECT_THROW(ChangeSettingsFile(file_, set_a, DamagedSettings::Refuse), std::runtime_error);
    EXPECT_EQ(read(file_), damaged);
  }
  EXPECT_FALSE(fs::exists(file_.string() + ".bad"));
}

}  // namespace
}  // namespace zell
