#include "foundation/paths/ReplaceFile.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <atomic>
#include <cerrno>
#include <map>
#include <stdexcept>
#include <string>
#include <utility>

#include "foundation/threads/Mutex.h"

namespace zell {
namespace {

namespace fs = std::filesystem;

class FileDescriptor {
 public:
  explicit FileDescriptor(int descriptor) : descriptor_(descriptor) {}
  FileDescriptor(FileDescriptor&& other) noexcept : descriptor_(std::exchange(other.descriptor_, -1)) {}
  ~FileDescriptor() {
    if (valid()) close(descriptor_);
  }
  bool valid() const { return descriptor_ >= 0; }
  int get() const { return descriptor_; }

 private:
  int descriptor_;
};

// The file that a name stands for, which need not exist: links are followed, also one that leads to a missing file.
fs::path resolve(const fs::path& path) {
  constexpr int most_links = 40;
  std::error_code error;
  fs::path file = fs::absolute(path, error);
  for (int i = 0; i < most_links && fs::is_symlink(file, error); ++i)
    file = file.parent_path() / fs::read_symlink(file, error);
  const fs::path folder = fs::weakly_canonical(file.parent_path(), error);
  return error ? file : folder / file.filename();
}

// A new file beside the target that vanishes unless it takes the target's place.
class TemporaryFile {
 public:
  TemporaryFile(const fs::path& folder, mode_t mode) : file_(create(folder, mode)) {}
  ~TemporaryFile() {
    if (file_.valid() && !moved_) unlink(path_.c_str());
  }
  bool valid() const { return file_.valid(); }

  void take_rights_from(const struct stat& original) {
    if (fchown(file_.get(), original.st_uid, original.st_gid) != 0) {
      // Only the administrator may give files away; the group may still be one of ours.
      [[maybe_unused]] const int ignored = fchown(file_.get(), static_cast<uid_t>(-1), original.st_gid);
    }
    fchmod(file_.get(), original.st_mode & 07777);
  }

  bool write(std::string_view text) {
    while (!text.empty()) {
      const ssize_t written = ::write(file_.get(), text.data(), text.size());
      if (written < 0 && errno == EINTR) continue;
      if (written <= 0) return false;
      text.remove_prefix(static_cast<size_t>(written));
    }
    return fsync(file_.get()) == 0;
  }

  bool move_to(const fs::path& target) { return moved_ = rename(path_.c_str(), target.c_str()) == 0; }

 private:
  int create(const fs::path& folder, mode_t mode) {
    static std::atomic<unsigned> counter = 0;
    for (;;) {
      path_ = folder / (".zell-" + std::to_string(getpid()) + "-" + std::to_string(counter++) + ".tmp");
      const int descriptor = open(path_.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, mode);
      // A process that was killed may have left the name behind.
      if (descriptor >= 0 || errno != EEXIST) return descriptor;
    }
  }

  fs::path path_;  // declared first: create() sets it
  FileDescriptor file_;
  bool moved_ = false;
};

}  // namespace

void WriteTextFile(const fs::path& path, std::string_view text) {
  const auto lock = LockFile(path);
  const fs::path target = resolve(path);
  const auto fail_to_open = [&] { throw std::runtime_error("failed to open: " + path.string()); };

  // A rename would also replace a file that may not be written, so ask for it first.
  const FileDescriptor original(open(target.c_str(), O_WRONLY | O_NONBLOCK | O_CLOEXEC));
  struct stat original_status {};
  if (original.valid()) {
    if (fstat(original.get(), &original_status) != 0 || !S_ISREG(original_status.st_mode)) fail_to_open();
  } else if (errno != ENOENT || target.filename().empty()) {
    fail_to_open();
  }

  // A new file gets the usual mode, less the umask. The successor of an old one stays private until it has its rights.
  TemporaryFile replacement(target.parent_path(), original.valid() ? 0600 : 0666);
  if (!replacement.valid()) fail_to_open();
  if (original.valid()) replacement.take_rights_from(original_status);
  if (!replacement.write(text) || !replacement.move_to(target))
    throw std::runtime_error("failed to update: " + path.string());
}

std::unique_lock<std::recursive_mutex> LockFile(const fs::path& path) {
  // Never destroyed, since other threads may still save while the process ends; never shrinks, since a process
  // writes few different files.
  static Mutex& table_mutex = *new Mutex;
  static auto& locks = *new std::map<fs::path, std::recursive_mutex>;
  const fs::path file = resolve(path);
  MutexLock table_lock(table_mutex);
  std::recursive_mutex& file_mutex = locks[file];
  table_lock.unlock();
  return std::unique_lock(file_mutex);
}

}  // namespace zell
