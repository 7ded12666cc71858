// The two bases of streams that transform what passes through them.
#pragma once

#include <memory>
#include <vector>

#include "foundation/streams/IInputStream.h"
#include "foundation/streams/IOutputStream.h"

namespace zell {

// Decodes the stream it owns while it is read. The length of the decoded bytes is unknown, and nothing can be skipped.
class InputFilterStreamBase : public IInputStream {
 public:
  explicit InputFilterStreamBase(std::unique_ptr<IInputStream> inner);

  bool is_eof() const override { return eof_; }
  // Returns -1 also when the encoded data is damaged, ends too early or is followed by bytes that the codec does not
  // know; what this call had decoded until then is lost.
  int64_t read(char* buffer, size_t count) override;
  int64_t skip(size_t) override { return 0; }
  int64_t available() const override { return -1; }

 protected:
  // Decodes what it can and replaces both counts by the numbers of bytes consumed and produced. It is also called
  // without input, since a codec may hold back output. Returns false on damaged data.
  virtual bool transform(const uint8_t* input, size_t& input_count, uint8_t* output, size_t& output_count) = 0;
  // Whether the encoded data is complete, so that the input may end here.
  virtual bool is_complete() const = 0;

 private:
  // False when the inner stream cannot be read.
  bool refill();

  std::unique_ptr<IInputStream> inner_;
  bool eof_ = false;
  std::vector<uint8_t> input_;
  size_t begin_ = 0;  // input_[begin_, end_) waits to be decoded
  size_t end_ = 0;
};

// Encodes what is written to it and passes the result to the stream it owns. After a failure every further write
// throws.
class OutputFilterStreamBase : public IOutputStream {
 public:
  explicit OutputFilterStreamBase(std::unique_ptr<IOutputStream> inner);

  bool write(const char* data, size_t count) override;
  // Makes the codec give out everything it holds. The inner stream is not flushed.
  bool flush() override;

 protected:
  // Encodes what it can and replaces both counts by the numbers of bytes consumed and produced. With `finish`, output
  // that fills the whole buffer means that more may follow.
  virtual bool transform(const uint8_t* input, size_t& input_count, uint8_t* output, size_t& output_count,
                         bool finish) = 0;

  IOutputStream& inner() { return *inner_; }

 private:
  bool step(const uint8_t* data, size_t count, bool finish);

  std::unique_ptr<IOutputStream> inner_;
  std::vector<uint8_t> buffer_;
  bool failed_ = false;
};

}  // namespace zell
