// Lends a stream to code that wants to own one.
#pragma once

#include "foundation/streams/IOutputStream.h"

namespace zell {

// Passes everything to a target that it does not own, so that a filter can take "ownership" of a borrowed stream.
class ForwardingOutputStream : public IOutputStream {
 public:
  explicit ForwardingOutputStream(IOutputStream* target) : target_(target) {}

  bool write(const char* data, size_t count) override { return target_->write(data, count); }
  StreamCopyResult write_from(IInputStream& input, char* buffer, size_t buffer_size, int64_t& count) override {
    return target_->write_from(input, buffer, buffer_size, count);
  }
  bool flush() override { return target_->flush(); }

 private:
  IOutputStream* target_;
};

}  // namespace zell
