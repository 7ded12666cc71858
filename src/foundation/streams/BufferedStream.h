// Streams over a block of memory that somebody else owns.
#pragma once

#include "foundation/streams/IInputStream.h"
#include "foundation/streams/IOutputStream.h"

namespace zell {

// Reads the first `size` bytes of a block that outlives the stream.
class BufferedInputStream : public IInputStream {
 public:
  BufferedInputStream(const uint8_t* data, uint64_t capacity, uint64_t size);

  bool is_eof() const override { return eof_; }
  int64_t read(char* buffer, size_t count) override;
  int64_t skip(size_t count) override;
  int64_t available() const override { return static_cast<int64_t>(size_ - position_); }
  // Clamps to the end of the content.
  void seek(int64_t position) override;

 protected:
  const uint8_t* data_;
  uint64_t capacity_;
  uint64_t position_ = 0;  // position_ <= size_ <= capacity_
  uint64_t size_;
  bool eof_ = false;
};

// Appends to the same block that it reads from. A write that does not fit writes nothing.
class BufferedStream : public BufferedInputStream, public IOutputStream {
 public:
  BufferedStream(uint8_t* data, uint64_t capacity, uint64_t size)
      : BufferedInputStream(data, capacity, size), writable_(data) {}

  bool write(const char* data, size_t count) override;

 private:
  uint8_t* writable_;
};

}  // namespace zell
