/*
 * Reads and writes files of protocol messages one record at a time, plain or gzipped. Every record
 * gets a short-lived coded stream, and results go through finish, so after one failure later calls
 * give up before touching the file. The first number of a record tells the reader its format.
 */
#include "client/recording/ProtobufFileStream.h"

#include <google/protobuf/io/coded_stream.h>

namespace zell {

using google::protobuf::MessageLite;
using google::protobuf::io::CodedInputStream;
using google::protobuf::io::CodedOutputStream;
using google::protobuf::io::GzipOutputStream;
using google::protobuf::io::OstreamOutputStream;
using google::protobuf::io::ZeroCopyOutputStream;

ProtobufFileInputStream::ProtobufFileInputStream(std::string path, bool gzip)
    : ProtobufFileIOStream(std::move(path), gzip), file_(GetPath(), std::ios::binary), bytes_(&file_) {
  if (gzip) unzipped_.emplace(&bytes_);
  finish(file_.is_open());
}

bool ProtobufFileInputStream::Read(MessageLite& message) {
  return !HasFailed() && finish(ReadRecord(message));
}

bool ProtobufFileInputStream::ReadRecord(MessageLite& message) {
  // Gives back what it read ahead.
  CodedInputStream input(unzipped_ ? static_cast<google::protobuf::io::ZeroCopyInputStream*>(&*unzipped_) : &bytes_);
  uint32_t first = 0;
  if (!input.ReadVarint32(&first)) return false;
  if (first <= 2) {
    // Merging adds to what the message already holds, so callers clear it between records. A
    // record may end at its zero byte or with the data itself; an end-group tag fails.
    return first == marker() && message.MergePartialFromCodedStream(&input) &&
           (input.LastTagWas(0) || input.ConsumedEntireMessage());
  }
  // Limits are ints. With a length of 300, the message must use up exactly 300 bytes to count as
  // read.
  if (first > INT32_MAX) return false;
  const CodedInputStream::Limit limit = input.PushLimit(static_cast<int>(first));
  const bool read = message.MergePartialFromCodedStream(&input) && input.BytesUntilLimit() == 0;
  input.PopLimit(limit);
  return read;
}

ProtobufFileOutputStream::ProtobufFileOutputStream(std::string path, bool gzip)
    : ProtobufFileIOStream(std::move(path), gzip), file_(GetPath(), std::ios::binary) {
  finish(file_.is_open());
}

namespace {

bool WriteRecord(uint32_t marker, const MessageLite& message, ZeroCopyOutputStream& bytes) {
  CodedOutputStream output(&bytes);
  output.WriteVarint32(marker);
  message.SerializeWithCachedSizes(&output);
  output.WriteVarint32(0);
  output.Trim();
  return !output.HadError();
}

}  // namespace

bool ProtobufFileOutputStream::Write(const MessageLite& message, uint64_t* written) {
  if (HasFailed()) return false;
  // Besides giving the size, this fills the cached sizes that SerializeWithCachedSizes relies on.
  const size_t size = message.ByteSizeLong();
  bool good;
  {
    OstreamOutputStream bytes(&file_);
    if (IsCompressed()) {
      GzipOutputStream zipped(&bytes);
      good = WriteRecord(marker(), message, zipped);
      good = zipped.Close() && good;
    } else {
      good = WriteRecord(marker(), message, bytes);
    }
  }
  // Only now has the file got the last bytes.
  if (!finish(good && file_.good())) return false;
  // A message of 100 bytes gives 101; the closing zero byte isn't counted.
  if (written) *written = size + 1;
  return true;
}

bool ProtobufFileOutputStream::Flush() {
  return finish(!HasFailed() && file_.flush().good());
}

}  // namespace zell
