/*
 * Runs real loggers against a temporary directory and looks at what reaches standard output,
 * standard error and the log files. The fixture points the log directory variable at that
 * directory, and the tests change further variables before the logger or message that should feel
 * them. Sinks come into being with the first message that passes the level, so several tests check
 * that no file exists until then. Loggers of different names can write to the same file, which is
 * why rotation is also tried with two of them on separate threads.
 */
#include "foundation/log/Logger.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <fstream>
#include <thread>
#include <vector>

#include "tests/ScopedEnvironment.h"
#include "tests/TemporaryDirectory.h"

using kestrover::log::Level;
using kestrover::log::Logger;
using testing::HasSubstr;
using testing::Not;

namespace {

class LoggerTest : public testing::Test {
 protected:
  std::string read(const std::string& name) const { return directory_.read(name); }
  bool has_files() const { return !std::filesystem::is_empty(directory_.path()); }

  TemporaryDirectory directory_;
  // Has to be declared after directory_, because members are initialized in the order of
  // declaration and this one asks for the path.
  ScopedEnvironment environment_{{{"LIBVESK_LOGDIR", directory_.path()}}};
};

}  // namespace

TEST_F(LoggerTest, LinesNameFunctionAndLineAndOnRequestTheFile) {
  testing::internal::CaptureStdout();
  Logger console("console", Level::info);
  console.log(Level::info, {"src/server/main.cpp", "main", 12}, "braces {} stay");
  // Set between two messages of one logger: the next line already carries the file name, without
  // its directories. The empty value shows that the variable only has to exist.
  environment_.set("LIBVESK_VERBOSE", "");
  // The long text makes sure that a line is not cut to some fixed buffer size.
  console.log(Level::error, {"src/server/main.cpp", "main", 13}, std::string(1000, 'x'));

  for (const auto& text : {testing::internal::GetCapturedStdout(), read("tracker_log.txt")}) {
    EXPECT_THAT(text, HasSubstr("] main()#12:  braces {} stay\n"));
    EXPECT_THAT(text, HasSubstr("] main.cpp::main()#13:  " + std::string(1000, 'x') + "\n"));
  }
}

TEST_F(LoggerTest, NothingIsMadeBeforeTheFirstMessageThatPassesTheLevel) {
  Logger camuvc("camuvc", Level::warning);
  camuvc.log(Level::info, "quiet");
  EXPECT_FALSE(has_files());
  camuvc.log(Level::warning, "loud");
  EXPECT_THAT(read("tracker_log.txt"), HasSubstr("loud"));

  // The level from the environment beats the one given to the constructor, and off stops even
  // critical messages.
  environment_.set("LIBVESK_LOG_LEVEL", "off");
  Logger silent("zellc", Level::info);
  silent.log(Level::critical, "never");
  EXPECT_EQ(read("zellc_log.txt"), "");
}

TEST_F(LoggerTest, StatementsBelowTheLevelEvaluateNothing) {
  int evaluated = 0;
  // The increment is a side effect on purpose: it would show if the macro formatted its arguments
  // before it checked the level.
  ZELL_LOG(opencv, debug, "{}", ++evaluated);
  EXPECT_EQ(evaluated, 0);
  EXPECT_FALSE(has_files());
}

TEST_F(LoggerTest, PerformanceMessagesAreDropped) {
  Logger performance("performance", Level::info);
  performance.log(Level::critical, "dropped");
  EXPECT_FALSE(has_files());
}

TEST_F(LoggerTest, ClientLibraryShowsOnlyWarningsButFilesEverything) {
  testing::internal::CaptureStdout();
  Logger zellc("zellc", Level::info);
  zellc.log(Level::info, "small");
  zellc.log(Level::warning, "big");
  // The whole captured text is compared, so the info line must be missing here, while the file
  // read next has it.
  EXPECT_EQ(testing::internal::GetCapturedStdout(), "[ZellC] [warning] big\n");
  EXPECT_THAT(read("zellc_log.txt"), HasSubstr("[ZellC] [info] small\n"));
}

// Each message must survive somewhere when several loggers fill one file and it rotates again and again.
TEST_F(LoggerTest, LoggersThatShareAFileLoseNothingWhenItRotates) {
  environment_.set("LIBVESK_MAX_LOG_SIZE", "2000");
  // With 100 files of about 2000 bytes there is room for 400 short lines, so rotation never has to
  // delete an old file and a missing line can only mean a lost message.
  environment_.set("LIBVESK_MAX_LOG_FILES", "100");
  constexpr int messages = 200;
  Logger camuvc("camuvc", Level::info), opencv("opencv", Level::info);
  {
    // The threads join when this block ends, so the files are counted only after the last message
    // was logged.
    std::vector<std::jthread> threads;
    for (Logger* logger : {&camuvc, &opencv})
      threads.emplace_back([logger] {
        for (int i = 0; i < messages; ++i) logger->log(Level::info, "message");
      });
  }
  int lines = 0, files = 0;
  for (const auto& entry : std::filesystem::directory_iterator(directory_.path())) {
    ++files;
    std::ifstream file(entry.path());
    for (std::string line; std::getline(file, line);) lines += line.ends_with("message");
  }
  EXPECT_EQ(lines, 2 * messages);
  // More than two files prove that rotation really happened; otherwise the line count would say
  // nothing about it.
  EXPECT_GT(files, 2);
}

TEST_F(LoggerTest, MissingDirectoryLeavesTheOtherSink) {
  // Only the file sink needs the directory. Its failure is reported on standard error and must
  // neither escape from log() nor take the console sink with it.
  environment_.set("LIBVESK_LOGDIR", directory_.path() / "missing");
  testing::internal::CaptureStdout();
  testing::internal::CaptureStderr();
  Logger console("console", Level::info);
  console.log(Level::info, "still here");
  EXPECT_THAT(testing::internal::GetCapturedStdout(), HasSubstr("still here"));
  EXPECT_THAT(testing::internal::GetCapturedStderr(), HasSubstr("Exception occurred while creating file sink: "));
  EXPECT_FALSE(has_files());
}

TEST_F(LoggerTest, PatternCanBeSetBeforeAndAfterTheFirstMessage) {
  Logger opencv("opencv", Level::info);
  // No sink exists yet at this point, so the logger must remember the pattern until the first
  // message makes one. The second call has to reach the sink that is already open.
  set_pattern(opencv, "first %v");
  opencv.log(Level::info, "a");
  set_pattern(opencv, "then %v");
  opencv.log(Level::info, "b");
  EXPECT_EQ(read("tracker_log.txt"), "first a\nthen b\n");
}
