#include "tracking/execution/aot/AOTLoader.h"

#include <gmock/gmock.h>
#include <sys/stat.h>

#include <atomic>
#include <fstream>
#include <set>
#include <thread>

#include "tests/ScopedEnvironment.h"
#include "tests/TemporaryDirectory.h"
#include "tests/models/aot/AotLibrary.h"

namespace zell::aot {
namespace {

using test_models::aot_library;
using testing::HasSubstr;
using testing::MatchesRegex;
using testing::SizeIs;
using testing::ThrowsMessage;
using testing::UnorderedElementsAre;

class AOTLoader : public testing::Test {
 protected:
  std::set<std::string> files() const {
    std::set<std::string> names;
    for (const auto& entry : std::filesystem::directory_iterator(directory_.path()))
      names.insert(entry.path().filename());
    return names;
  }

  const TemporaryDirectory directory_;
  const ScopedEnvironment environment_{{{"TMPDIR", directory_.path()}}};
};

TEST_F(AOTLoader, GivesEachLibraryAFileThatGoesWithIt) {
  {
    AOTLibrary first, second;
    ASSERT_TRUE(first.load_from_data(aot_library("increment", 1)));
    ASSERT_TRUE(second.load_from_data(aot_library("increment", 1)));
    ASSERT_THAT(files(), SizeIs(2));
    for (const std::string& name : files()) {
      EXPECT_THAT(name, MatchesRegex("kr_tmp_[0-9a-zA-Z]{8}\\.dat"));
      struct stat status;
      ASSERT_EQ(stat((directory_.path() / name).c_str(), &status), 0);
      EXPECT_EQ(status.st_mode & 077, 0u);
    }
    first = std::move(second);
    EXPECT_THAT(files(), SizeIs(1));
    EXPECT_EQ(first.get_api_version(), 1);
    EXPECT_EQ(second.get_api_version(), -1);
    EXPECT_EQ(second.get_abi_version(), -1);
  }
  EXPECT_THAT(files(), SizeIs(0));
}

TEST_F(AOTLoader, RefusesWhatIsNoLibrary) {
  for (const auto& bytes : {std::vector<uint8_t>(), std::vector<uint8_t>(5000, 'x')}) {
    AOTLibrary library;
    EXPECT_THAT([&] { library.load_from_data(bytes); }, ThrowsMessage<std::runtime_error>(HasSubstr("Error loading ")));
  }
  EXPECT_THAT(files(), SizeIs(0));

  const ScopedEnvironment elsewhere{{{"TMPDIR", "/proc"}}};  // nobody can write there
  EXPECT_FALSE(AOTLibrary().load_from_data(aot_library("increment", 1)));
}

TEST_F(AOTLoader, SweepsLeftoversAndNothingElse) {
  for (const char* name : {"kr_tmp_", "kr_tmp_x", "kr_tmp_abcdefgh.dat", "kr_tmpabcdefghi.dat", "other"})
    std::ofstream(directory_.path() / name) << "content";
  std::filesystem::create_directory(directory_.path() / "kr_tmp_directory");
  std::filesystem::create_symlink("other", directory_.path() / "kr_tmp_link");
  remove_stale_temporary_files();
  EXPECT_THAT(files(),
              UnorderedElementsAre("kr_tmp_", "kr_tmpabcdefghi.dat", "other", "kr_tmp_directory", "kr_tmp_link"));
}

TEST_F(AOTLoader, LoadsWhileOthersSweep) {
  const auto bytes = aot_library("increment", 2);
  std::atomic<bool> done{false};
  std::thread sweeper([&] {
    while (!done) remove_stale_temporary_files();
  });
  for (int i = 0; i < 50; ++i) {
    AOTLibrary library;
    EXPECT_TRUE(library.load_from_data(bytes));
    EXPECT_EQ(library.get_api_version(), 3);
  }
  done = true;
  sweeper.join();
}

}  // namespace
}  // namespace zell::aot
