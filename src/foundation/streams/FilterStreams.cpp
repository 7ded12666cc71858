/*
 * Moves data between an inner stream and the transform() of a derived class, which reports through
 * its count arguments how much it took and made. Reading refills input_ once it is used up and
 * transforms straight into the caller's buffer. Writing transforms into buffer_ and passes the
 * result on at once; a flush is the same step without data.
 */
#include "foundation/streams/FilterStreams.h"

#include <algorithm>
#include <stdexcept>

namespace zell {

namespace {

constexpr size_t buffer_size = 64 * 1024;
constexpr size_t max_step = 1 << 30;  // the codecs count in 32 bits

}  // namespace

InputFilterStreamBase::InputFilterStreamBase(std::unique_ptr<IInputStream> inner)
    : inner_(std::move(inner)), input_(buffer_size) {}

int64_t InputFilterStreamBase::read(char* buffer, size_t count) {
  eof_ = false;
  size_t done = 0;
  while (done < count) {
    // When the inner stream has ended the range stays empty, and transform() still runs to hand
    // out what it holds back.
    if (begin_ == end_ && !refill()) return -1;
    size_t consumed = end_ - begin_;
    size_t produced = std::min(count - done, max_step);
    const bool has_input = consumed > 0;
    if (!transform(input_.data() + begin_, consumed, reinterpret_cast<uint8_t*>(buffer) + done, produced)) return -1;
    begin_ += consumed;
    done += produced;
    if (consumed > 0 || produced > 0) continue;
    // A turn without progress is a failure if input was left, or if the data stopped before the
    // end mark.
    if (has_input || !is_complete()) return -1;
    eof_ = true;
    break;
  }
  return static_cast<int64_t>(done);
}

bool InputFilterStreamBase::refill() {
  const int64_t got = inner_->read(reinterpret_cast<char*>(input_.data()), input_.size());
  begin_ = 0;
  end_ = static_cast<size_t>(std::max<int64_t>(got, 0));
  return got >= 0;
}

OutputFilterStreamBase::OutputFilterStreamBase(std::unique_ptr<IOutputStream> inner)
    : inner_(std::move(inner)), buffer_(buffer_size) {}

bool OutputFilterStreamBase::write(const char* data, size_t count) {
  return step(reinterpret_cast<const uint8_t*>(data), count, false);
}

bool OutputFilterStreamBase::flush() {
  return step(nullptr, 0, true);
}

bool OutputFilterStreamBase::step(const uint8_t* data, size_t count, bool finish) {
  if (failed_) throw std::runtime_error("Cannot write if compression stream is in a failed state");
  if (count == 0 && !finish) return true;
  size_t produced;
  // A flush repeats while the buffer comes back full, since more output may be waiting. It needs
  // one turn even without data.
  do {
    size_t consumed = std::min(count, max_step);
    produced = buffer_.size();
    failed_ = true;  // stays when the inner stream throws
    if (!transform(data, consumed, buffer_.data(), produced, finish)) return false;
    if (produced > 0 && !inner_->write(reinterpret_cast<const char*>(buffer_.data()), produced)) return false;
    failed_ = false;
    data += consumed;
    count -= consumed;
  } while (count > 0 || (finish && produced == buffer_.size()));
  return true;
}

}  // namespace zell
