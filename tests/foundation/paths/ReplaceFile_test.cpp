// Files are replaced whole, whatever happens meanwhile.
#include "foundation/paths/ReplaceFile.h"

#include <gtest/gtest.h>
#include <signal.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include <thread>
#include <vector>

#include "tests/TemporaryDirectory.h"

namespace zell {
namespace {

namespace fs = std::filesystem;

// Checks that WriteTextFile replaces a file completely or leaves the old one, and that LockFile
// serialises writers. Each test works in a temporary directory of its own and judges by what is
// left there: the text, the mode, the links and the number of entries. Failures that would harm
// the test process, such as a size limit or a kill, are brought about in forked children.
class ReplaceFile : public testing::Test {
 protected:
  std::string read(const fs::path& path) const { return directory_.read(path); }
  // Counts the entries directly in the folder, links included, so a temporary file left behind by
  // a write shows up.
  size_t count_files() const { return std::distance(fs::directory_iterator(folder_), fs::directory_iterator()); }

  // An empty result means that the write succeeded.
  static std::string error_of_writing(const fs::path& path) {
    try {
      WriteTextFile(path, "text");
    } catch (const std::runtime_error& error) {
      return error.what();
    }
    return "";
  }

  // Must stay before folder_, which is bound to its path while the members are initialised in
  // order.
  const TemporaryDirectory directory_;
  const fs::path& folder_ = directory_.path();
};

TEST_F(ReplaceFile, KeepsModeAndLinks) {
  const fs::path file = folder_ / "settings.json", link = folder_ / "link.json";
  fs::create_symlink("settings.json", link);
  // Fixes the mode of new files for the check below: 0666 without 022 is 0644.
  umask(022);
  WriteTextFile(link, "first");  // the link leads to a file that is yet to be made
  EXPECT_EQ(fs::status(file).permissions(), fs::perms(0644));
  // Differs from the 0644 of a new file, so the check fails if the replacement does not take over
  // the old mode.
  fs::permissions(file, fs::perms(0640));
  WriteTextFile(link, "second");
  EXPECT_EQ(read(file), "second");
  EXPECT_TRUE(fs::is_symlink(link));
  EXPECT_EQ(fs::status(file).permissions(), fs::perms(0640));
  EXPECT_EQ(count_files(), 2u);
}

TEST_F(ReplaceFile, NamesThePathThatCannotBeOpened) {
  const fs::path missing = folder_ / "missing/settings.json";
  EXPECT_EQ(error_of_writing(missing), "failed to open: " + missing.string());
  EXPECT_EQ(error_of_writing(folder_), "failed to open: " + folder_.string());
  // A device is no regular file and must not be replaced by one.
  EXPECT_EQ(error_of_writing("/dev/null"), "failed to open: /dev/null");
  EXPECT_EQ(error_of_writing(""), "failed to open: ");
  fs::create_symlink("loop", folder_ / "loop");
  EXPECT_EQ(error_of_writing(folder_ / "loop"), "failed to open: " + (folder_ / "loop").string());

  if (geteuid() == 0) return;  // the administrator may write everything
  const fs::path locked = directory_.write("locked.json", "old");
  // Renaming over a file needs write permission for its folder and not for the file, so the
  // read-only mode has to be respected on purpose.
  fs::permissions(locked, fs::perms(0444));
  EXPECT_EQ(error_of_writing(locked), "failed to open: " + locked.string());
  EXPECT_EQ(read(locked), "old");
}

TEST_F(ReplaceFile, LeavesTheOldFileWhenTheDiskIsFull) {
  const fs::path file = folder_ / "settings.json";
  WriteTextFile(file, "old");
  const pid_t child = fork();
  if (child == 0) {
    // Exceeding the limit raises this signal, which would end the child; once it is ignored, the
    // write fails with an error instead.
    signal(SIGXFSZ, SIG_IGN);
    // The limit of 100 bytes plays the full disk for a text of 1000. It is set in the child
    // because a lowered hard limit cannot be raised again without privilege.
    const rlimit limit{100, 100};
    setrlimit(RLIMIT_FSIZE, &limit);
    try {
      WriteTextFile(file, std::string(1000, 'x'));
    } catch (const std::runtime_error& error) {
      // The exit code tells the parent what happened: 0 for the expected message, 2 for another
      // one, 1 for a write that did not fail.
      _exit(error.what() == "failed to update: " + file.string() ? 0 : 2);
    }
    _exit(1);
  }
  int status = -1;
  waitpid(child, &status, 0);
  EXPECT_EQ(status, 0);
  EXPECT_EQ(read(file), "old");
  EXPECT_EQ(count_files(), 1u);
}

TEST_F(ReplaceFile, IsWholeAfterAKillAtAnyMoment) {
  const fs::path file = folder_ / "settings.json";
  WriteTextFile(file, std::string(200'000, '0'));
  for (int round = 0; round < 40; ++round) {
    const pid_t child = fork();
    if (child == 0) {
      // Each text repeats a single digit, so a mixture of two writes would be visible.
      for (char digit = '1';; digit = digit == '9' ? '1' : digit + 1) WriteTextFile(file, std::string(200'000, digit));
    }
    // The delays grow from 0 to 7.8 milliseconds, which spreads the kills over different stages of
    // a write.
    usleep(200 * round);
    kill(child, SIGKILL);
    waitpid(child, nullptr, 0);
    const std::string text = read(file);
    ASSERT_EQ(text.size(), 200'000u);
    ASSERT_EQ(text, std::string(200'000, text[0]));
  }
}

TEST_F(ReplaceFile, OneLockGuardsAFileUnderAllItsNames) {
  const fs::path file = folder_ / "counter";
  fs::create_directory(folder_ / "sub");
  fs::create_symlink("../counter", folder_ / "sub/link");
  WriteTextFile(file, "0");
  // The absolute path, a detour through sub, a link and a relative path all lead to the same file.
  const std::vector<fs::path> names = {file, folder_ / "sub/../counter", folder_ / "sub/link", fs::relative(file)};
  std::vector<std::thread> threads;
  for (const fs::path& name : names) {
    threads.emplace_back([this, &name] {
      for (int i = 0; i < 25; ++i) {
        // Held over both the reading and the writing. Otherwise two threads could read the same
        // number and one step would be lost, while 4 threads with 25 steps each must end at
        // exactly 100.
        const auto lock = LockFile(name);
        WriteTextFile(name, std::to_string(std::stoi(read(fs::absolute(name))) + 1));
      }
    });
  }
  for (std::thread& thread : threads) thread.join();
  EXPECT_EQ(read(file), "100");
}

}  // namespace
}  // namespace zell
