// A file that grows, whose every write is checked.
#pragma once

#include <cstdint>
#include <span>
#include <string>

namespace kr {

// All failures are std::system_error with the path. A failed append leaves nothing of itself behind, so the file always
// ends behind the last whole piece.
class OutputFile {
 public:
  explicit OutputFile(const std::string& path);  // makes the file, or empties the one that is there
  ~OutputFile();
  OutputFile(const OutputFile&) = delete;
  OutputFile& operator=(const OutputFile&) = delete;

  uint64_t size() const { return size_; }
  void append(std::span<const uint8_t> bytes);
  void overwrite(uint64_t offset, std::span<const uint8_t> bytes);
  void truncate(uint64_t size);
  void close();  // a disk may report a failed write as late as here

 private:
  void write(uint64_t offset, std::span<const uint8_t> bytes);
  [[noreturn]] void fail() const;

  std::string path_;
  int file_;
  uint64_t size_ = 0;
};

}  // namespace kr
