// A recording of tracking frames, as the application reads or writes it.
#pragma once

#include <cstdint>
#include <memory>

#include "ZellC.h"
#include "client/recording/ProtobufFileStream.h"
#include "wire/protocol/Message.pb.h"

// A failure, and the end of the file, close it for good. One thread at a time uses it.
struct ZellRecordingImpl {
 public:
  // Stays closed when the file can't be opened. `mode` has exactly one of the bits for reading and writing.
  ZellRecordingImpl(const char* path, uint32_t mode);
  ~ZellRecordingImpl() { Close(); }
  ZellRecordingImpl(const ZellRecordingImpl&) = delete;
  ZellRecordingImpl& operator=(const ZellRecordingImpl&) = delete;

  uint32_t mode() const { return mode_; }
  bool IsReading() const { return mode_ & ZellRecordingMode_Read; }
  bool IsWriting() const { return mode_ & ZellRecordingMode_Write; }

  bool Write(const ZellTrackingEvent& event, uint64_t* bytes_written);
  // The next frame's number of hands.
  bool ReadAhead(uint32_t& hand_count);
  // Needs a successful ReadAhead; `event` has room for the hands.
  void TakeFrame(ZellTrackingEvent& event);
  bool Close();  // false when the last frames couldn't be written

 private:
  uint32_t mode_ = ZellRecordingMode_Closed;
  std::unique_ptr<zell::ProtobufFileInputStream> input_;
  std::unique_ptr<zell::ProtobufFileOutputStream> output_;
  zell::Message::Frame frame_;
  bool frame_pending_ = false;  // read but not taken yet
};
