// Byte streams over std::istream and std::ostream.
#pragma once

#include <istream>
#include <memory>
#include <ostream>

#include "foundation/streams/IInputStream.h"
#include "foundation/streams/IOutputStream.h"

namespace zell {

// Reads a std::istream, which it owns or borrows. The error state is the istream's own: after an error, reads keep
// failing until clear_error().
class InputStreamAdapter : public IInputStream {
 public:
  explicit InputStreamAdapter(std::istream& stream) : stream_(&stream) {}
  explicit InputStreamAdapter(std::unique_ptr<std::istream> stream)
      : stream_(stream.get()), owned_(std::move(stream)) {}
  // Borrows the other adapter's istream.
  InputStreamAdapter(const InputStreamAdapter& other) : stream_(other.stream_) {}
  InputStreamAdapter& operator=(const InputStreamAdapter&) = delete;

  bool is_eof() const override { return stream_->eof(); }
  int64_t read(char* buffer, size_t count) override;
  int64_t skip(size_t count) override;
  int64_t available() const override;
  int64_t tell() const override;
  void clear_error() override { stream_->clear(); }
  void seek(int64_t position) override { stream_->seekg(position, std::ios::beg); }

 private:
  bool has_error() const { return stream_->bad() || (stream_->fail() && !stream_->eof()); }

  std::istream* stream_;
  std::unique_ptr<std::istream> owned_;
};

// Writes to a std::ostream, which it owns or borrows. The ostream may buffer: only flush() tells whether the bytes
// written so far have arrived.
class OutputStreamAdapter : public IOutputStream {
 public:
  explicit OutputStreamAdapter(std::ostream& stream) : stream_(&stream) {}
  explicit OutputStreamAdapter(std::unique_ptr<std::ostream> stream)
      : stream_(stream.get()), owned_(std::move(stream)) {}

  bool write(const char* data, size_t count) override;
  bool flush() override { return !stream_->flush().fail(); }

 private:
  std::ostream* stream_;
  std::unique_ptr<std::ostream> owned_;
};

}  // namespace zell
