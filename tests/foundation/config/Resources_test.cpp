// Resource files and their directories.
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <sys/stat.h>

#include <cstdlib>
#include <filesystem>
#include <random>
#include <sstream>

#include "foundation/config/ResourceFile.h"
#include "foundation/system/SystemInfo.h"
#include "foundation/config/ResourceManager.h"
#include "foundation/paths/Directories.h"
#include "tests/ScopedEnvironment.h"
#include "tests/TemporaryDirectory.h"

namespace zell {
namespace {

namespace fs = std::filesystem;

// For an empty stream the insertion sets the fail bit of the text stream, but str() still gives
// the empty string that is wanted.
std::string text_of(std::istream& stream) {
  std::ostringstream text;
  text << stream.rdbuf();
  return text.str();
}

// An empty result means that the file was loaded, so a damaged file that slips through fails the
// comparison with the expected message.
std::string error_of_loading(const fs::path& path) {
  try {
    LoadFileToStream(path);
  } catch (const std::runtime_error& error) {
    return error.what();
  }
  return "";
}

class Resources : public testing::Test {
 protected:
  fs::path write(const std::string& name, const std::string& content) const { return directory_.write(name, content); }
  // Compresses a file with the codec's own tool, which takes the text's name plus its extension.
  std::string compress(const std::string& tool, const std::string& content) const {
    // Each call writes over the same two files, so the packed bytes are handed back as a string to
    // be stored under another name.
    const std::string file = write("original", content).string();
    EXPECT_EQ(std::system((tool + " -c " + file + " > " + file + ".packed").c_str()), 0);
    return directory_.read(file + ".packed");
  }
  static std::string half(const std::string& text) { return text.substr(0, text.size() / 2); }

  const TemporaryDirectory directory_;
  const fs::path& folder_ = directory_.path();
};

// A million random bytes below 50, which shrink little, and a million equal ones, which shrink to
// almost nothing. Zero bytes and line breaks occur among them. The fixed seed gives the same
// content on each call.
std::string make_content() {
  std::mt19937 random(1);
  std::string content(1'000'000, '\0');
  for (char& byte : content) byte = static_cast<char>(random() % 50);
  return content + std::string(1'000'000, 'x');
}

TEST_F(Resources, CompressedFilesReadLikePlainOnes) {
  const std::string content = make_content();
  const std::string zstd = compress("zstd -q", content), bzip2 = compress("bzip2", content);
  // The extension picks the codec and its case matters: "a.ZST" comes back still packed. Two zstd
  // frames in a row read as one text. An empty text may be packed, but a ".zst" file of no bytes
  // is refused in the next test.
  const std::pair<fs::path, std::string> cases[] = {{write("a.bin", content), content},
                                                    {write("a.bin.zst", zstd), content},
                                                    {write("two.zst", zstd + zstd), content + content},
                                                    {write("a.ZST", zstd), zstd},
                                                    {write("a.bz2", bzip2), content},
                                                    {write("empty", ""), ""},
                                                    {write("nothing.zst", compress("zstd -q", "")), ""}};
  // Compared inside EXPECT_TRUE, which keeps megabytes of binary content out of a failure message.
  for (const auto& [path, expected] : cases) EXPECT_TRUE(text_of(*LoadFileToStream(path)) == expected) << path;
}

TEST_F(Resources, DamagedFilesAreRefused) {
  const std::string zstd = compress("zstd -q", make_content()), bzip2 = compress("bzip2", make_content());
  // Opening a pipe for reading waits for a writer, and here there is none: a loader that just
  // opened the path would hang.
  ASSERT_EQ(mkfifo((folder_ / "pipe").c_str(), 0600), 0);
  // A whole frame does not excuse the cut one behind it. Folders and pipes fail with the same
  // message as missing files.
  for (const fs::path& path :
       {write("half.zst", half(zstd)), write("more.zst", zstd + half(zstd)), write("no.zst", ""),
        write("text.zst", "text"), folder_ / "missing", folder_ / "missing.zst", folder_, folder_ / "pipe"})
    EXPECT_EQ(error_of_loading(path), "Failed to load file: " + path.string());
  // Damaged bzip2 files fail with a message that does not name the file, so the path is added to
  // the test's output.
  for (const fs::path& path : {write("half.bz2", half(bzip2)), write("text.bz2", "text"), write("no.bz2", "")})
    EXPECT_EQ(error_of_loading(path), "Failed to read chunk from the decompressor.") << path;
}

TEST_F(Resources, DecompressNoMoreThanTheMemoryTakes) {
  const std::string zeros(100'000, '\0');
  for (const fs::path& path : {write("zeros.zst", compress("zstd -q", zeros)), write("zeros.bz2", compress("bzip2", zeros))}) {
    // The limit counts unpacked bytes, since the packed zeros are far smaller, and it is
    // inclusive: 100,000 bytes fit into 100,000 but not into 99,999.
    EXPECT_THROW(LoadFileToStream(path, 99'999), std::runtime_error) << path;
    EXPECT_EQ(text_of(*LoadFileToStream(path, 100'000)), zeros) << path;
  }
  EXPECT_GT(GetAvailableMemory(), 1 << 20);
}

TEST_F(Resources, AbsoluteNamesStandForThemselvesExceptInLoad) {
  // Makes the temporary directory the place of packages while this test runs.
  const ScopedEnvironment environment({{"LIBVESK_ZDAT_DIR", folder_}});
  const IResourceManager& manager = *GetResourceManager();
  const std::string file = write("a.zdat", "content").string();
  EXPECT_EQ(manager.GetPath("a.zdat", ResourceLocation::Packages), file);
  EXPECT_EQ(manager.GetPath(file, ResourceLocation::Packages), file);
  // Root puts no directory before a name, so a relative one stays relative.
  EXPECT_EQ(manager.GetPath("a.zdat", ResourceLocation::Root), "a.zdat");
  EXPECT_TRUE(manager.Exists(file, ResourceLocation::Packages));
  // Firmware has a subfolder of its own, so a file that lies directly in the folder is not found
  // there.
  EXPECT_FALSE(manager.Exists("a.zdat", ResourceLocation::Firmware));
  EXPECT_EQ(text_of(*manager.Load("a.zdat", ResourceLocation::Packages)), "content");
  EXPECT_EQ(text_of(*manager.Load(file, ResourceLocation::Root)), "content");
  // GetPath and Exists accept an absolute name for packages, but Load refuses it; only with Root
  // does Load take one.
  EXPECT_THROW(manager.Load(file, ResourceLocation::Packages), std::runtime_error);

  EXPECT_EQ(manager.GetDirectory(ResourceLocation::System), GetBinDirectory());
  EXPECT_EQ(manager.GetDirectory(ResourceLocation::Firmware), folder_.string() + "/firmware");
  EXPECT_THROW(manager.GetDirectory(ResourceLocation{5}), std::exception);
}

TEST_F(Resources, ListsNamesByExtension) {
  const ScopedEnvironment environment({{"LIBVESK_ZDAT_DIR", folder_}});
  fs::create_directory(folder_ / "models");
  // Only the last extension counts, and in its exact case: "c.b.zdat" matches and "b.ZDAT" does
  // not. A name like ".zdat" is all stem and has no extension.
  for (const char* name : {"models/a.zdat", "models/.zdat", "models/b.ZDAT", "models/c.b.zdat"}) write(name, "");
  const IResourceManager& manager = *GetResourceManager();
  EXPECT_THAT(manager.List("models", "zdat", ResourceLocation::Packages),
              testing::UnorderedElementsAre("a.zdat", "c.b.zdat"));
  // An empty extension does not filter, so even ".zdat" is listed.
  EXPECT_EQ(manager.List("models", "", ResourceLocation::Packages).size(), 4u);
  // A missing folder is merely empty, whereas an absolute folder or the Root location is an error.
  EXPECT_TRUE(manager.List("missing", "zdat", ResourceLocation::Packages).empty());
  EXPECT_THROW(manager.List(folder_, "zdat", ResourceLocation::Packages), std::exception);
  EXPECT_THROW(manager.List("models", "zdat", ResourceLocation::Root), std::exception);
}

}  // namespace
}  // namespace zell
