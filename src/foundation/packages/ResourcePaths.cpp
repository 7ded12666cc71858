/*
 * Builds a list of directories and looks for files in it by joining strings with '/'.
 * SearchPaths() puts the current directory last and ResolveResourcePath() starts from the end, so
 * with both flags a file there hides one of the same name beside the program.
 */
#include "foundation/packages/ResourcePaths.h"

#include <filesystem>

#include "foundation/paths/Directories.h"

namespace zell {

std::shared_ptr<std::vector<std::string>> SearchPaths(int flags) {
  auto directories = std::make_shared<std::vector<std::string>>();
  if (flags & 2) directories->push_back(ExecutableDirectory());
  if (flags & 4) directories->push_back(CurrentDirectory());
  return directories;
}

}  // namespace zell

std::string ResolveResourcePath(const std::vector<std::string>& directories, const std::string& name) {
  for (auto directory = directories.rbegin(); directory != directories.rend(); ++directory) {
    std::string path = *directory + "/" + name;
    if (FileExists(path)) return path;
  }
  return "";
}

bool FileExists(const std::string& path) {
  // With the error code, a path that cannot be examined counts as absent instead of throwing.
  // Directories count as existing too.
  std::error_code error;
  return std::filesystem::exists(path, error);
}

std::string CurrentDirectory() {
  return std::filesystem::current_path().string();
}

std::string ExecutablePath() {
  return zell::GetExecutablePath().string();
}

std::string ExecutableDirectory() {
  return DirectoryOf(ExecutablePath());
}

std::string DirectoryOf(const std::string& path) {
  const size_t slash = path.rfind('/');
  if (slash == std::string::npos) return path;
  // In "/a//b" the last slash is at 3 and the last other character before it at 1, which gives
  // "/a". For "/b" there is no such character, and npos + 1 wraps to 0 for an empty result.
  return path.substr(0, path.find_last_not_of('/', slash) + 1);
}

std::string JoinPath(const std::string& path, const std::string& base) {
  return path.starts_with('/') ? path : base + "/" + path;
}

bool DirectoryReader::open(const std::string& path) {
  directory_.reset(opendir(path.c_str()));
  return directory_ != nullptr;
}

bool DirectoryReader::next(std::string& name) {
  const dirent* entry = directory_ ? readdir(directory_.get()) : nullptr;
  if (entry)
    name = entry->d_name;
  else
    close();
  return entry != nullptr;
}
