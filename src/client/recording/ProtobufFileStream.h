// Files that hold one protocol message after the other.
#pragma once

#include <google/protobuf/io/gzip_stream.h>
#include <google/protobuf/io/zero_copy_stream_impl.h>
#include <google/protobuf/message_lite.h>

#include <cstdint>
#include <fstream>
#include <optional>
#include <string>

namespace zell {

// A record is a marker byte, the message and a zero byte, which ends the message since no field begins with one. The
// marker is 1, or 2 in a gzip file, where every record is a member of its own. The reader also takes the varint length
// and the message of other writers; such a length is above 2.
//
// The first failure lasts: a file that can't be opened, too, shows as failed.
class ProtobufFileIOStream {
 public:
  ProtobufFileIOStream(std::string path, bool gzip) : path_(std::move(path)), gzip_(gzip) {}
  virtual ~ProtobufFileIOStream() = default;

  const std::string& GetPath() const { return path_; }
  bool IsCompressed() const { return gzip_; }
  bool HasFailed() const { return failed_; }

 protected:
  uint32_t marker() const { return gzip_ ? 2 : 1; }
  // False when failed.
  bool finish(bool good) {
    failed_ = failed_ || !good;
    return !failed_;
  }

 private:
  const std::string path_;
  const bool gzip_;
  bool failed_ = false;
};

class ProtobufFileInputStream : public ProtobufFileIOStream {
 public:
  ProtobufFileInputStream(std::string path, bool gzip);

  // False at the end of the file as well as for damaged data.
  bool Read(google::protobuf::MessageLite& message);

 private:
  bool ReadRecord(google::protobuf::MessageLite& message);

  std::ifstream file_;
  google::protobuf::io::IstreamInputStream bytes_;
  std::optional<google::protobuf::io::GzipInputStream> unzipped_;
};

// Begins the file anew.
class ProtobufFileOutputStream : public ProtobufFileIOStream {
 public:
  ProtobufFileOutputStream(std::string path, bool gzip);

  // `written` gets the size of the message and its marker before compression.
  bool Write(const google::protobuf::MessageLite& message, uint64_t* written = nullptr);
  bool Flush();

 private:
  std::ofstream file_;
};

}  // namespace zell
