// Finding resource files in a list of directories.
#pragma once

#include <dirent.h>

#include <memory>
#include <string>
#include <vector>

namespace zell {

// The directories that `flags` select: 2 the one of the running program, 4 the current one.
std::shared_ptr<std::vector<std::string>> SearchPaths(int flags);

}  // namespace zell

// The first DIRECTORY/NAME that exists, from the last directory to the first; empty when there is none.
std::string ResolveResourcePath(const std::vector<std::string>& directories, const std::string& name);

bool FileExists(const std::string& path);
std::string CurrentDirectory();
// Empty when unknown.
std::string ExecutablePath();
std::string ExecutableDirectory();

// The text before the last '/' or run of '/'. A path without '/' is returned whole.
std::string DirectoryOf(const std::string& path);
// Puts `base` in front, unless the path is absolute.
std::string JoinPath(const std::string& path, const std::string& base);

// Lists the names in one directory after the other, with "." and "..".
class DirectoryReader {
 public:
  // False, and closed, when the directory cannot be read.
  bool open(const std::string& path);
  // False, and closed, at the end.
  bool next(std::string& name);
  void close() { directory_.reset(); }

 private:
  struct Close {
    void operator()(DIR* directory) const { closedir(directory); }
  };
  std::unique_ptr<DIR, Close> directory_;  // empty when closed
};
