// Streams that end after a given number of bytes.
#pragma once

#include <memory>

#include "foundation/streams/IInputStream.h"
#include "foundation/streams/IOutputStream.h"

namespace zell {

// Hands out at most `limit` bytes of the stream it owns.
class BoundedInputStream : public IInputStream {
 public:
  BoundedInputStream(std::unique_ptr<IInputStream> inner, uint64_t limit) : limit_(limit), inner_(std::move(inner)) {}

  bool is_eof() const override { return position_ == limit_ || inner_->is_eof(); }
  int64_t read(char* buffer, size_t count) override;
  int64_t skip(size_t count) override;
  int64_t available() const override;

 private:
  uint64_t limit_;
  std::unique_ptr<IInputStream> inner_;
  uint64_t position_ = 0;  // never above limit_
};

// Passes at most `limit` bytes to the stream it owns. A write that does not fit writes nothing.
class BoundedOutputStream : public IOutputStream {
 public:
  BoundedOutputStream(std::unique_ptr<IOutputStream> inner, uint64_t limit) : limit_(limit), inner_(std::move(inner)) {}

  bool write(const char* data, size_t count) override;
  bool flush() override { return inner_->flush(); }

 private:
  uint64_t limit_;
  std::unique_ptr<IOutputStream> inner_;
  uint64_t written_ = 0;  // never above limit_
};

}  // namespace zell
