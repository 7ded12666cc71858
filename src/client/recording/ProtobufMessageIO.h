// A single protocol message in a file or a buffer of its own.
#pragma once

#include <google/protobuf/message_lite.h>

#include <cstdint>
#include <string>

namespace zell {

// Files as those of ProtobufFileStream.h, with one record.
bool ReadMessageFromFile(const std::string& path, google::protobuf::MessageLite& message, bool gzip);
bool WriteMessageToFile(const std::string& path, const google::protobuf::MessageLite& message, bool gzip);

// A buffer begins with the bytes 0x73 0x01 and the message's size as a varint. Both functions return that size, and -1
// on failure. It is 0 when there is no room for 6 bytes and the message.
int64_t WriteMessageToBuffer(void* buffer, size_t buffer_size, const google::protobuf::MessageLite& message);
// A size above the buffer's tells how large the buffer must be; the message is untouched then.
int64_t ReadMessageFromBuffer(const void* buffer, size_t buffer_size, google::protobuf::MessageLite& message);

}  // namespace zell
