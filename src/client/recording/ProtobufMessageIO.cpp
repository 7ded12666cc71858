/*
 * Stores one protocol message in a file through the record streams, or in memory behind two fixed
 * bytes and its size. Reading a file merges into the given message, while parsing a buffer
 * replaces its content.
 */
#include "client/recording/ProtobufMessageIO.h"

#include <google/protobuf/io/coded_stream.h>
#include <google/protobuf/io/zero_copy_stream_impl_lite.h>

#include <algorithm>
#include <climits>

#include "client/recording/ProtobufFileStream.h"

namespace zell {

using google::protobuf::MessageLite;
using google::protobuf::io::CodedInputStream;
using google::protobuf::io::CodedOutputStream;

namespace {

constexpr uint8_t buffer_start[] = {0x73, 0x01};

int StreamSize(size_t size) {
  return static_cast<int>(std::min<size_t>(size, INT_MAX));
}

}  // namespace

bool ReadMessageFromFile(const std::string& path, MessageLite& message, bool gzip) {
  return ProtobufFileInputStream(path, gzip).Read(message);
}

bool WriteMessageToFile(const std::string& path, const MessageLite& message, bool gzip) {
  ProtobufFileOutputStream file(path, gzip);
  return file.Write(message) && file.Flush();
}

int64_t WriteMessageToBuffer(void* buffer, size_t buffer_size, const MessageLite& message) {
  const size_t size = message.ByteSizeLong();
  // The 6 bytes are the two start bytes and a size varint of up to 4, enough below 2^28. A message
  // of 300 bytes takes 304 but is refused below 306.
  if (buffer_size < size + 6) return 0;
  google::protobuf::io::ArrayOutputStream bytes(buffer, StreamSize(buffer_size));
  CodedOutputStream output(&bytes);
  output.WriteRaw(buffer_start, sizeof buffer_start);
  output.WriteVarint64(size);
  message.SerializeWithCachedSizes(&output);
  output.Trim();
  return output.HadError() ? -1 : static_cast<int64_t>(size);
}

int64_t ReadMessageFromBuffer(const void* buffer, size_t buffer_size, MessageLite& message) {
  CodedInputStream input(static_cast<const uint8_t*>(buffer), StreamSize(buffer_size));
  uint32_t size = 0;
  if (!input.Skip(sizeof buffer_start) || !input.ReadVarint32(&size)) return -1;
  // With a size of 300, a buffer of 200 bytes gets 300 back. One of 302 passes this test but fails
  // the next, as only 298 bytes follow the first 4.
  if (size > buffer_size) return size;
  const size_t start = static_cast<size_t>(input.CurrentPosition());
  if (size > buffer_size - start) return -1;
  const uint8_t* content = static_cast<const uint8_t*>(buffer) + start;
  return message.ParsePartialFromArray(content, StreamSize(size)) ? size : -1;
}

}  // namespace zell
