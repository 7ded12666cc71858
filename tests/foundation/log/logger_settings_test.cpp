/*
 * Checks how logger settings are filled from three kinds of text: a level name, a JSON config file
 * and environment variables. The two table tests start from known settings, apply one source and
 * compare the fields afterwards, so a field that the source leaves alone must still show its
 * starting value. Both sources choose between daily files and rotation by size, and a number of
 * days other than zero makes them leave the size settings alone. They differ with bad input: the
 * config reader goes on with defaults, while the environment reader stops.
 */
#include "foundation/log/LoggerSettings.h"

#include <gtest/gtest.h>

#include <sstream>

#include "tests/ScopedEnvironment.h"

using kestrover::log::Level;
using kestrover::log::LevelFromText;
using kestrover::log::LoggerSettings;

// Matching is exact and case-sensitive. Text that names no level, digits included, silences the
// logger instead of falling back to info.
TEST(LoggerSettings, LevelsAreReadByTheirExactNames) {
  EXPECT_EQ(LevelFromText("trace"), Level::trace);
  EXPECT_EQ(LevelFromText("warn"), Level::warning);
  EXPECT_EQ(LevelFromText("err"), Level::error);
  for (const char* text : {"", "2", "Info", "verbose", "off"}) EXPECT_EQ(LevelFromText(text), Level::off) << text;
}

TEST(LoggerSettings, ConfigFileChoosesDailyFilesOrRotationBySize) {
  struct Expected {
    Level level;
    uint64_t days, hour, size, files;
    bool rotate;
  };
  // With log_days set, the size fields are not taken over: the second case asks for 45 days, gets
  // the upper limit of 30, and keeps 1'048'576 bytes, 3 files and no rotation on open. Without
  // days, or with null, the size fields count, and "5000" in quotes is read as a number. An hour
  // of 24 is out of range and leaves 2. Text that is no complete JSON hash leaves the defaults.
  const struct {
    const char* text;
    Expected expected;
  } cases[] = {
      {R"({"log_level":"warn","max_log_size":"5000","max_log_files":7,"rotate_on_open":true})",
       {Level::warning, 0, 2, 5000, 7, true}},
      {R"({"log_level":2,"log_days":45,"log_days_rotation_hour":23,"max_log_size":5,"rotate_on_open":true})",
       {Level::off, 30, 23, 1'048'576, 3, false}},
      {R"({"log_days":1,"log_days_rotation_hour":24})", {Level::info, 1, 2, 1'048'576, 3, false}},
      {R"({"log_days":null,"max_log_files":1})", {Level::info, 0, 2, 1'048'576, 1, false}},
      {R"(["log_days"])", {Level::info, 0, 2, 1'048'576, 3, false}},
      {R"({"log_days":7)", {Level::info, 0, 2, 1'048'576, 3, false}},
      {"", {Level::info, 0, 2, 1'048'576, 3, false}},
  };
  for (const auto& [text, expected] : cases) {
    std::istringstream file(text);
    LoggerSettings settings;
    settings.read_config_file(file);
    EXPECT_EQ(settings.level, expected.level) << text;
    EXPECT_EQ(settings.log_days, expected.days) << text;
    EXPECT_EQ(settings.log_days_rotation_hour, expected.hour) << text;
    EXPECT_EQ(settings.max_log_size, expected.size) << text;
    EXPECT_EQ(settings.max_log_files, expected.files) << text;
    EXPECT_EQ(settings.rotate_on_open, expected.rotate) << text;
  }
}

TEST(LoggerSettings, EnvironmentWinsOverTheFileUpToTheFirstBadNumber) {
  struct Expected {
    uint64_t days, hour, size, files;
    bool rotate;
  };
  // Days from the environment are not limited to 30, so 45 stays 45. A number that cannot be read
  // ends the reading: after "many" for the days, the valid size 5 is ignored and 1000 remains.
  // Setting only a size variable, such as 5 files, switches the days from 7 to 0, as daily files
  // would otherwise win.
  const struct {
    std::map<std::string, std::string> environment;
    Expected expected;
  } cases[] = {
      {{}, {7, 4, 1000, 2, false}},
      {{{"LIBVESK_LOG_DAYS", "45"}, {"LIBVESK_MAX_LOG_SIZE", "5"}}, {45, 4, 1000, 2, false}},
      {{{"LIBVESK_LOG_DAYS", " +3 days"}, {"LIBVESK_LOG_DAYS_ROTATION_HOUR", "23"}}, {3, 23, 1000, 2, false}},
      {{{"LIBVESK_LOG_DAYS", "3"}, {"LIBVESK_LOG_DAYS_ROTATION_HOUR", "24"}}, {3, 4, 1000, 2, false}},
      {{{"LIBVESK_LOG_DAYS", "3"}, {"LIBVESK_LOG_DAYS_ROTATION_HOUR", "-1"}}, {3, 4, 1000, 2, false}},
      {{{"LIBVESK_LOG_DAYS", "0"}, {"LIBVESK_MAX_LOG_SIZE", "5"}}, {0, 4, 5, 2, false}},
      {{{"LIBVESK_LOG_DAYS", "many"}, {"LIBVESK_MAX_LOG_SIZE", "5"}}, {7, 4, 1000, 2, false}},
      {{{"LIBVESK_MAX_LOG_FILES", "5"}, {"LIBVESK_ROTATE_LOGS_ON_OPEN", "true"}}, {0, 4, 1000, 5, true}},
      {{{"LIBVESK_MAX_LOG_SIZE", "99999999999"}, {"LIBVESK_MAX_LOG_FILES", "5"}}, {7, 4, 1000, 2, false}},
      {{{"LIBVESK_ROTATE_LOGS_ON_OPEN", "TRUE"}}, {7, 4, 1000, 2, false}},
  };
  for (const auto& [environment, expected] : cases) {
    // The object needs a name to live until the end of the pass; an unnamed temporary would be
    // destroyed before read_environment() runs.
    const ScopedEnvironment scoped(environment);
    // These numbers differ from the defaults, so the comparisons can tell a value that was kept
    // from one that was reset.
    LoggerSettings settings{Level::info, 7, 4, 1000, 2, false};
    settings.read_environment();
    const std::string name =
        environment.empty() ? "nothing set" : environment.begin()->first + "=" + environment.begin()->second;
    EXPECT_EQ(settings.log_days, expected.days) << name;
    EXPECT_EQ(settings.log_days_rotation_hour, expected.hour) << name;
    EXPECT_EQ(settings.max_log_size, expected.size) << name;
    EXPECT_EQ(settings.max_log_files, expected.files) << name;
    EXPECT_EQ(settings.rotate_on_open, expected.rotate) << name;
  }
}
