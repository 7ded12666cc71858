#include "tracking/execution/aot/AOTLoader.h"

#include <dlfcn.h>
#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <random>
#include <stdexcept>
#include <string_view>
#include <utility>

#include "foundation/config/ResourceManager.h"
#include "foundation/log/Logger.h"
#include "foundation/threads/Mutex.h"
#include "tracking/execution/aot/AOTInterface.h"

namespace zell::aot {

namespace {

constexpr std::string_view file_prefix = "kr_tmp_";

// Held from writing a library file until it is open, so that no sweep takes the file away in between.
Mutex temporary_files_lock;

std::string make_file_name() {
  constexpr std::string_view alphabet = "0123456789abcdefghijklmnopqrstuvwxyzABCDEFGHIJKLMNOPQRSTUVWXYZ";
  thread_local std::minstd_rand0 generator(std::random_device{}());
  thread_local std::uniform_int_distribution<size_t> distribution(0, alphabet.size() - 1);
  std::string name(file_prefix);
  for (int i = 0; i < 8; ++i) name += alphabet[distribution(generator)];
  return name + ".dat";
}

// An open, empty file under a name that was free. Never opens what somebody else has put there: other users may write to
// the temporary directory, too. The descriptor is -1 when no file can be made.
std::pair<int, std::string> create_file() {
  const std::string directory = GetResourceManager()->GetTempDirectory() + "/";
  while (true) {
    const std::string path = directory + make_file_name();
    const int file = ::open(path.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_NOFOLLOW | O_CLOEXEC, 0700);
    if (file >= 0 || errno != EEXIST) return {file, path};
  }
}

bool write_all(int file, const std::vector<uint8_t>& bytes) {
  for (size_t written = 0; written < bytes.size();) {
    const ssize_t count = ::write(file, bytes.data() + written, bytes.size() - written);
    if (count < 0 && errno != EINTR) return false;
    if (count > 0) written += count;
  }
  return true;
}

bool is_own_regular_file(const std::filesystem::path& path) {
  struct stat status;
  return lstat(path.c_str(), &status) == 0 && S_ISREG(status.st_mode) && status.st_uid == geteuid();
}

void* open_library(const std::string& path) {
  if (void* handle = dlopen(path.c_str(), RTLD_NOW)) return handle;
  throw std::runtime_error(fmt::format("Error loading {}, error: {}", path, dlerror()));
}

}  // namespace

void remove_stale_temporary_files() {
  const MutexLock lock(temporary_files_lock);
  std::vector<std::filesystem::path> stale;
  for (const auto& entry : std::filesystem::directory_iterator(GetResourceManager()->GetTempDirectory())) {
    const std::string name = entry.path().filename();
    if (name.size() > file_prefix.size() && name.starts_with(file_prefix) && is_own_regular_file(entry.path()))
      stale.push_back(entry.path());
  }
  std::error_code ignored;
  for (const auto& path : stale) std::filesystem::remove(path, ignored);
}

void AOTLibrary::RemoveFile::operator()(const std::filesystem::path* path) const {
  std::error_code ignored;
  std::filesystem::remove(*path, ignored);
  delete path;
}

void AOTLibrary::CloseLibrary::operator()(void* handle) const {
  dlclose(handle);
}

bool AOTLibrary::load_from_data(const std::vector<uint8_t>& bytes) {
  const MutexLock lock(temporary_files_lock);
  const auto [file, path] = create_file();
  if (file < 0) {
    ZELL_LOG(console, error, "The AOT file stream isn't good. State is: {}", errno);
    return false;
  }
  file_.reset(new std::filesystem::path(path));
  const bool written = write_all(file, bytes);
  const int failure = errno;
  ::close(file);
  if (!written) {
    ZELL_LOG(console, error, "The AOT file stream isn't good after writing. State is: {}", failure);
    return false;
  }
  handle_.reset(open_library(path));
  return true;
}

int32_t AOTLibrary::get_api_version() const {
  if (!handle_) return -1;
  if (const auto get_version = find_symbol<decltype(GetAOTAPIVersion)>("GetAOTAPIVersion")) {
    const int32_t version = get_version();
    if (version != 3) throw std::runtime_error(fmt::format("AOT API version error, expected 3, got {}", version));
    return version;
  }
  if (find_address("get_abi_version")) return 1;
  throw std::runtime_error("Library is probably not an AOT model");
}

int32_t AOTLibrary::get_abi_version() const {
  const auto get_version = find_symbol<decltype(::get_abi_version)>("get_abi_version");
  return get_version ? get_version() : -1;
}

void* AOTLibrary::find_address(const char* name) const {
  return handle_ ? dlsym(handle_.get(), name) : nullptr;
}

}  // namespace zell::aot
