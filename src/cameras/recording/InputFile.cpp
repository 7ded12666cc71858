/*
 * Opens a file once, notes its size and serves reads at any offset without moving a shared file
 * position.
 */
#include "cameras/recording/InputFile.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <system_error>

namespace kr {

// O_NONBLOCK: opening a pipe would wait for its writer.
InputFile::InputFile(const std::string& path) : file_(::open(path.c_str(), O_RDONLY | O_NONBLOCK | O_CLOEXEC)) {
  struct stat status {};
  if (file_ < 0 || ::fstat(file_, &status) != 0) {
    // Saved first, because close may change errno.
    const int error = errno;
    if (file_ >= 0) ::close(file_);
    throw std::system_error(error, std::generic_category(), "Cannot open recording file: " + path);
  }
  size_ = static_cast<uint64_t>(status.st_size);
}

InputFile::~InputFile() {
  ::close(file_);
}

bool InputFile::read(uint64_t offset, std::span<uint8_t> bytes) const {
  // Subtracting after the first test avoids the overflow that offset + size could have.
  if (offset > size_ || bytes.size() > size_ - offset) return false;
  while (!bytes.empty()) {
    const ssize_t count = ::pread(file_, bytes.data(), bytes.size(), static_cast<off_t>(offset));
    // A signal only interrupts the call; a short count continues behind the bytes already read.
    if (count < 0 && errno == EINTR) continue;
    if (count <= 0) return false;
    bytes = bytes.subspan(static_cast<size_t>(count));
    offset += static_cast<uint64_t>(count);
  }
  return true;
}

}  // namespace kr
