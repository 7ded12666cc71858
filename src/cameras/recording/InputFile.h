// A file that is read at given places.
#pragma once

#include <cstdint>
#include <span>
#include <string>

namespace kr {

class InputFile {
 public:
  explicit InputFile(const std::string& path);  // throws std::system_error
  ~InputFile();
  InputFile(const InputFile&) = delete;
  InputFile& operator=(const InputFile&) = delete;

  uint64_t size() const { return size_; }
  // False when the bytes are not all in the file.
  bool read(uint64_t offset, std::span<uint8_t> bytes) const;

 private:
  int file_;
  uint64_t size_ = 0;
};

}  // namespace kr
