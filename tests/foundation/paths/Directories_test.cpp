// Directories follow the environment and the place of the program.
#include "foundation/paths/Directories.h"

#include <gtest/gtest.h>
#include <unistd.h>

#include <cstdlib>

#include "tests/ScopedEnvironment.h"
#include "tests/TemporaryDirectory.h"

namespace zell {
namespace {

namespace fs = std::filesystem;

// The user-accessible directory is fixed once per process, so each case runs in a process of its own.
#define EXPECT_IN_NEW_PROCESS(condition) EXPECT_EXIT(_exit((condition) ? 0 : 1), testing::ExitedWithCode(0), "")

// Checks which directories the program uses, and when the environment still has a say in them. The
// user-accessible directory is fixed by its first successful reading or setting, so those cases
// run in child processes, while the resource directory and the service flag are looked up again at
// each call and are tested in this process. This helper tries to set the user directory and
// returns true just for the error that it is already fixed; on success the setting stays in force
// for the process.
bool setting_fails(const char* directory) {
  try {
    SetUserAccessibleDirectory(directory);
  } catch (const std::runtime_error& error) {
    return error.what() == std::string("Attempt to set the user accessible dir after it's been read");
  }
  return false;
}

TEST(Directories, TheFirstReadingFixesTheUserDirectory) {
  // The && operators keep the steps in order: the first getter fixes /tmp/cfg, after which neither
  // a changed variable nor a late setting moves the other paths. The test process itself must not
  // read the directory, since a forked child would inherit the fixed value.
  EXPECT_IN_NEW_PROCESS(
      (setenv("LIBVESK_CONFIG_DIR", "/tmp/cfg", 1),
       GetHandTrackerConfigPath() == "/tmp/cfg/hand_tracker_config.json") &&
      (setenv("LIBVESK_CONFIG_DIR", "/tmp/other", 1), GetServiceConfigPath() == "/tmp/cfg/config.json") &&
      setting_fails("/tmp/late") && GetCrashDirectory() == "/tmp/cfg/crashes");
  // An explicit setting wins over the variable and can be made once, even if nothing has read it
  // in between.
  EXPECT_IN_NEW_PROCESS((setenv("LIBVESK_CONFIG_DIR", "/tmp/cfg", 1), !setting_fails("/tmp/set")) &&
                        setting_fails("/tmp/again") && GetConfigDirectory() == "/tmp/set");
  // An empty variable yields an empty path but fixes nothing, so the value set later still counts.
  EXPECT_IN_NEW_PROCESS((setenv("LIBVESK_CONFIG_DIR", "", 1), GetConfigDirectory().empty()) &&
                        (setenv("LIBVESK_CONFIG_DIR", "/tmp/cfg", 1), GetConfigDirectory() == "/tmp/cfg"));
}

TEST(Directories, TheBinDirectoryIsFoundFromTheProgram) {
  const fs::path folder = GetExecutablePath().parent_path();
  EXPECT_TRUE(GetBinDirectory().ends_with("/../bin"));
  // Two steps up from folder/../bin leave the folder itself, so this holds even where no bin
  // directory exists. The comparison asks the file system, because the two paths may be spelled
  // differently.
  EXPECT_TRUE(fs::equivalent(fs::path(GetBinDirectory()).parent_path().parent_path(), folder));
  EXPECT_FALSE(IsServerExecutable());

  // Found through PATH, the program is known to the loader by its bare name.
  const std::string command = "PATH=" + folder.string() + " " + GetExecutablePath().filename().string() +
                              " --gtest_filter=*BinDirectoryIsFound* > /dev/null";
  // The second run finds the variable set and skips this block; without it each run would start
  // another one without end.
  if (std::getenv("ZELL_TEST_STARTED_AGAIN") == nullptr) {
    setenv("ZELL_TEST_STARTED_AGAIN", "1", 1);
    EXPECT_EQ(std::system(command.c_str()), 0);
    unsetenv("ZELL_TEST_STARTED_AGAIN");
  }
}

TEST(Directories, PackagesFollowTheEnvironmentAtEveryCall) {
  unsetenv("LIBVESK_ZDAT_DIR");
  EXPECT_EQ(GetResourceDirectory(), GetBinDirectory());
  setenv("LIBVESK_ZDAT_DIR", "", 1);
  // An empty value is taken as it is and does not fall back to the bin directory; a relative one
  // is resolved against the current directory.
  EXPECT_EQ(GetResourceDirectory(), "");
  setenv("LIBVESK_ZDAT_DIR", "models", 1);
  EXPECT_EQ(GetResourceDirectory(), fs::current_path() / "models");
  unsetenv("LIBVESK_ZDAT_DIR");
}

TEST(Directories, CreatesTheDirectoriesOfTheStart) {
  const TemporaryDirectory directory;
  const std::string folder = directory.path();
  ScopedEnvironment environment({{"LIBVESK_CONFIG_DIR", folder + "/a/b"}});
  // The crash directory comes first, so it has to make the missing parents a and b, and creating
  // the user directory must then succeed although it exists.
  EXPECT_IN_NEW_PROCESS(CreateCrashDirectory() && CreateUserAccessibleDirectory() &&
                        fs::is_directory(folder + "/a/b/crashes"));
  // A regular file stands where the directory should be, and this is reported by the result, not
  // by an exception.
  environment.set("LIBVESK_CONFIG_DIR", directory.write("file", "x"));
  EXPECT_IN_NEW_PROCESS(!CreateUserAccessibleDirectory());
}

TEST(Directories, AnExtensionNeedsANameBeforeIt) {
  // The comparison respects case, and both the dot and a name before it are required.
  EXPECT_TRUE(HasExtension("a.json", "json"));
  for (const char* name : {".json", "ajson", "json", "", "a.JSON"}) EXPECT_FALSE(HasExtension(name, "json")) << name;
}

TEST(Directories, OnlyOneAndZeroTellWhetherThisIsAService) {
  // An empty optional means that the environment gives no answer, which is different from a clear
  // no.
  const std::pair<const char*, std::optional<bool>> cases[] = {{"1", true}, {"0", false}, {"yes", {}}, {"", {}}};
  for (const auto& [text, expected] : cases) {
    setenv("LIBVESK_IS_SERVICE", text, 1);
    EXPECT_EQ(IsService(), expected) << text;
  }
  unsetenv("LIBVESK_IS_SERVICE");
  EXPECT_EQ(IsService(), std::nullopt);
}

}  // namespace
}  // namespace zell
