/*
 * Writes at explicit offsets, so size_ alone decides where the next append lands. append and
 * truncate change size_ only after the system call has succeeded, while overwrite leaves it as it
 * is. A system call that fails ends in fail, which must run before anything else can change errno.
 */
#include "cameras/recording/OutputFile.h"

#include <fcntl.h>
#include <unistd.h>

#include <cerrno>
#include <system_error>
#include <utility>

namespace kr {

// O_NONBLOCK: opening a pipe would wait for its reader.
OutputFile::OutputFile(const std::string& path)
    : path_(path), file_(::open(path.c_str(), O_WRONLY | O_CREAT | O_TRUNC | O_NONBLOCK | O_CLOEXEC, 0666)) {
  if (file_ < 0) fail();
}

OutputFile::~OutputFile() {
  if (file_ >= 0) ::close(file_);
}

void OutputFile::append(std::span<const uint8_t> bytes) {
  try {
    write(size_, bytes);
  } catch (const std::system_error&) {
    // When even this fails, the next append still starts at the same place.
    [[maybe_unused]] const int cut = ::ftruncate(file_, static_cast<off_t>(size_));
    throw;
  }
  size_ += bytes.size();
}

void OutputFile::overwrite(uint64_t offset, std::span<const uint8_t> bytes) {
  write(offset, bytes);
}

void OutputFile::truncate(uint64_t size) {
  if (::ftruncate(file_, static_cast<off_t>(size)) != 0) fail();
  size_ = size;
}

void OutputFile::close() {
  // The member becomes -1 before the result is known, so the destructor does not close the same
  // number again after a failure.
  if (::close(std::exchange(file_, -1)) != 0) fail();
}

void OutputFile::write(uint64_t offset, std::span<const uint8_t> bytes) {
  while (!bytes.empty()) {
    const ssize_t written = ::pwrite(file_, bytes.data(), bytes.size(), static_cast<off_t>(offset));
    if (written < 0 && errno == EINTR) continue;
    if (written < 0) fail();
    // A write may take only a part: when 4 of 10 bytes went out, the next turn writes 6 at offset
    // + 4.
    bytes = bytes.subspan(static_cast<size_t>(written));
    offset += static_cast<uint64_t>(written);
  }
}

void OutputFile::fail() const {
  throw std::system_error(errno, std::generic_category(), path_);
}

}  // namespace kr
