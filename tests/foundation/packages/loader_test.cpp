// Finding resources by type, name and version, in files and in memory.
#include <gtest/gtest.h>
#include <sys/stat.h>
#include <unistd.h>

#include <filesystem>
#include <fstream>
#include <sstream>

#include "foundation/packages/ResourcePaths.h"
#include "foundation/packages/ZellResourceFile.h"
#include "foundation/packages/ZellResourceLoader.h"
#include "foundation/serialization/DescribeRecord.h"
#include "foundation/serialization/OArchiveZellSerial.h"
#include "foundation/streams/StreamAdapters.h"

namespace {

namespace fs = std::filesystem;
using Identities = std::vector<std::string>;

// The payload is the version text itself, so tests can tell from the bytes which package was read.
ZellResource make_resource(const std::string& type, const std::string& name, const std::string& version) {
  ZellResource resource;
  resource.type = type;
  resource.name = name;
  resource.version = SemVersion(version);
  resource.source = std::make_shared<std::istringstream>(version);
  return resource;
}

Identities list(const IZellResourceLoader& loader, const std::string& pattern) {
  Identities identities;
  for (const auto& resource : loader.GetResources(pattern)) identities.push_back(resource->GetIdentity());
  return identities;
}

// GetResource() gives a null pointer when nothing matches, which becomes an empty text here.
std::string find(const IZellResourceLoader& loader, const std::string& pattern) {
  const auto& resource = loader.GetResource(pattern);
  return resource ? resource->GetIdentity() : "";
}

class Loader : public testing::Test {
 protected:
  void SetUp() override {
    // Added out of order, so the order in the results must come from the loader. Compared as text,
    // 1.10.0 would wrongly come before 1.2.0.
    for (const char* version : {"1.0.0", "1.10.0", "1.2.0", "1.2.0-beta"})
      loader_.AddResource(make_resource("x", "y", version));
    loader_.AddResource(make_resource("xa", "y", "3.0.0"));
  }

  ZellResourceLoader loader_{std::make_shared<std::vector<std::string>>()};
};

TEST_F(Loader, FindsTheNewestVersionFirst) {
  EXPECT_EQ(find(loader_, "x/y"), "x/y/1.10.0");
  EXPECT_EQ(find(loader_, "x/y/1.0.0"), "x/y/1.0.0");
  EXPECT_EQ(find(loader_, "x/y/1.2.0+7"), "x/y/1.2.0") << "builds do not count";
  // The type is compared before the version, so x/y/1.10.0 comes ahead of xa/y/3.0.0.
  EXPECT_EQ(find(loader_, "x*"), "x/y/1.10.0");
  EXPECT_EQ(find(loader_, "x/z"), "");
  EXPECT_EQ(find(loader_, ""), "");
  EXPECT_EQ(list(loader_, "x/y/*"), (Identities{"x/y/1.10.0", "x/y/1.2.0", "x/y/1.2.0-beta", "x/y/1.0.0"}));
  // GetResource() accepts a name without a version, but GetResources() takes a pattern without a
  // star as a full identity and finds nothing.
  EXPECT_EQ(list(loader_, "x/y"), Identities{});
  EXPECT_EQ(list(loader_, "x/y/1.0.0"), Identities{"x/y/1.0.0"});
  // A star is accepted only once and at the end of the pattern; others throw instead of matching
  // nothing.
  for (const char* bad : {"*/y", "x/**"}) {
    EXPECT_THROW(loader_.GetResource(bad), std::runtime_error);
    EXPECT_THROW(loader_.Unload(bad), std::runtime_error);
  }
}

TEST_F(Loader, UnloadsByPattern) {
  // A shared owner, so the resource outlives its removal from the loader in the next line.
  const auto kept = loader_.GetResource("x/y");
  // The slash before the star keeps xa out of reach; x* further down does take it.
  loader_.Unload("x/*");
  EXPECT_EQ(list(loader_, "*"), Identities{"xa/y/3.0.0"});
  EXPECT_EQ(kept->GetIdentity(), "x/y/1.10.0");
  loader_.Unload("x*");
  EXPECT_EQ(list(loader_, "*"), Identities{});
}

TEST_F(Loader, SubscribersSeeWhatIsThereAndWhatComes) {
  Identities all, first;
  // Called at once for the 3.0.0 that is already loaded, then for later additions, even one with a
  // known identity. Returning false keeps the subscription.
  loader_.Subscribe("xa/*", [&](auto resource) {
    all.push_back(resource->GetIdentity());
    return false;
  });
  loader_.Subscribe("new/*", [&](auto resource) {
    first.push_back(resource->GetIdentity());
    // Returning true ends the subscription, so new/b is not reported any more.
    return true;
  });
  loader_.AddResource(make_resource("xa", "y", "4.0.0"));
  loader_.AddResource(make_resource("xa", "y", "3.0.0"));
  loader_.AddResource(make_resource("new", "a", "1.0.0"));
  loader_.AddResource(make_resource("new", "b", "1.0.0"));
  EXPECT_EQ(all, (Identities{"xa/y/3.0.0", "xa/y/4.0.0", "xa/y/3.0.0"}));
  EXPECT_EQ(first, Identities{"new/a/1.0.0"});
}

class LoaderDirectories : public testing::Test {
 protected:
  void SetUp() override {
    fs::create_directories(root_ / "r1");
    fs::create_directories(root_ / "r2");
  }
  void TearDown() override { fs::remove_all(root_); }

  std::string directory(const char* name) const { return (root_ / name).string(); }

  // Writes a package with one resource t/n of this version. PrepareForWrite() has to come before
  // the archive writes, and the file is closed when the function returns, so a loader finds it
  // complete.
  void write(const fs::path& path, const std::string& version) {
    ZellResourceFile package;
    package.resources.push_back(make_resource("t", "n", version));
    package.PrepareForWrite();
    std::ofstream file(root_ / path, std::ios::binary);
    zell::OutputStreamAdapter stream(file);
    zell::OArchiveZellSerial(stream).write_root(zell::serializer_of<ZellResourceFile>(), &package);
  }

  // The process id keeps test processes that run side by side out of each other's directories,
  // which TearDown() removes whole.
  const fs::path root_ = fs::path(testing::TempDir()) / ("loader_test_" + std::to_string(getpid()));
};

TEST_F(LoaderDirectories, ScansForPackagesAndPassesOverDamagedOnes) {
  write("r1/a.zdat", "1.0.0");
  write("r1/b.ZDAT", "2.0.0");
  std::ofstream(root_ / "r1/damaged.zdat") << "not a package";
  fs::create_directory(root_ / "r1/folder.zdat");
  // Opening a pipe for reading blocks until somebody writes, so the scan would hang here if it
  // opened entries by their extension without checking that they are regular files.
  ASSERT_EQ(mkfifo((root_ / "r1/pipe.zdat").c_str(), 0600), 0);

  const auto directories = std::make_shared<std::vector<std::string>>(1, directory("r1"));
  const ZellResourceLoader loader(directories);
  // Only a.zdat is left: the extension is compared with its case, so b.ZDAT is passed over, as are
  // the damaged package, the folder and the pipe.
  ASSERT_EQ(list(loader, "*"), Identities{"t/n/1.0.0"});
  std::string payload(5, '\0');
  EXPECT_EQ(loader.GetResource("t/n")->OpenStream()->read(payload.data(), 5), 5);
  EXPECT_EQ(payload, "1.0.0");

  // A damaged package is tolerated in a scan, but a directory that cannot be listed makes the
  // constructor throw.
  directories->push_back(directory("missing"));
  EXPECT_THROW(ZellResourceLoader{directories}, fs::filesystem_error);
}

TEST_F(LoaderDirectories, LooksForFilesInTheLastDirectoryFirst) {
  const auto directories = std::make_shared<std::vector<std::string>>();
  // Built while the list is still empty, so the constructor loads nothing. The loader shares the
  // list, and LoadFile() sees the directories that are added afterwards.
  ZellResourceLoader loader(directories);
  write("r1/p.zdat", "1.0.0");
  write("r2/p.zdat", "2.0.0");
  *directories = {directory("r1"), directory("r2")};
  loader.LoadFile("p.zdat");
  EXPECT_EQ(list(loader, "*"), Identities{"t/n/2.0.0"});
  // An absolute path goes past the search directories and reaches the r1 package that r2 hid
  // before. Both versions then stand side by side.
  loader.LoadFile(directory("r1/p.zdat"));
  EXPECT_EQ(list(loader, "*"), (Identities{"t/n/2.0.0", "t/n/1.0.0"}));

  std::ofstream(root_ / "r1/damaged.zdat") << "not a package";
  // A file that is asked for by name must load, so damage is an error here, unlike in a scan.
  EXPECT_THROW(loader.LoadFile("damaged.zdat"), std::runtime_error);
  try {
    loader.LoadFile("q.zdat");
    FAIL();
  } catch (const std::runtime_error& error) {
    EXPECT_STREQ(error.what(), "Could not find resource file: q.zdat at resolvedPath: ");
  }
}

TEST_F(LoaderDirectories, ReadsPackagesInMemory) {
  write("r1/a.zdat", "1.0.0");
  std::ifstream file(root_ / "r1/a.zdat", std::ios::binary);
  const std::string bytes(std::istreambuf_iterator<char>(file), {});
  ZellResourceLoader loader(std::make_shared<std::vector<std::string>>());
  loader.LoadFromMemory(reinterpret_cast<const uint8_t*>(bytes.data()), bytes.size());
  char payload[10];
  // The payload is the five bytes of 1.0.0, so a request for ten returns a short count.
  EXPECT_EQ(loader.GetResource("t/n")->OpenStream()->read(payload, 10), 5);
}

TEST(ResourcePaths, SplitAndJoin) {
  // All slashes at the split are dropped. A name without a slash comes back as it is, and an entry
  // directly under the root gives an empty text.
  EXPECT_EQ(DirectoryOf("/a//b"), "/a");
  EXPECT_EQ(DirectoryOf("a"), "a");
  EXPECT_EQ(DirectoryOf("/x"), "");
  EXPECT_EQ(JoinPath("/a", "/b"), "/a");
  // The directory is the second argument. An absolute first argument wins over it, as the line
  // above shows.
  EXPECT_EQ(JoinPath("a", "/b"), "/b/a");
  // The argument is a set of bits: 6 selects the directory of the executable and the current one,
  // in this order, and 1 selects neither.
  EXPECT_EQ(*zell::SearchPaths(6), (Identities{ExecutableDirectory(), CurrentDirectory()}));
  EXPECT_TRUE(zell::SearchPaths(1)->empty());

  DirectoryReader reader;
  std::string name;
  // Asking for an entry before a directory is open must end quietly and not touch a missing
  // handle.
  EXPECT_FALSE(reader.next(name));
  EXPECT_FALSE(reader.open("/no/such/directory"));
  // On Linux this directory has an entry called exe for any process, so the test needs no files of
  // its own.
  ASSERT_TRUE(reader.open("/proc/self"));
  bool found = false;
  while (reader.next(name)) found = found || name == "exe";
  EXPECT_TRUE(found);
}

}  // namespace
