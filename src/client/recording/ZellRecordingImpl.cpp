/*
 * Converts tracking frames to protocol messages and writes or reads them through a file stream,
 * with one frame message shared by all calls. Reading takes two steps: ReadAhead fetches a frame
 * and tells its number of hands so that the caller can provide room, then TakeFrame converts it.
 */
#include "client/recording/ZellRecordingImpl.h"

#include "wire/conversions/ZellCProtobuf.h"

ZellRecordingImpl::ZellRecordingImpl(const char* path, uint32_t mode) {
  const bool gzip = mode & ZellRecordingMode_Gzip;
  bool failed;
  if (mode & ZellRecordingMode_Read) {
    input_ = std::make_unique<zell::ProtobufFileInputStream>(path, gzip);
    failed = input_->HasFailed();
  } else {
    output_ = std::make_unique<zell::ProtobufFileOutputStream>(path, gzip);
    failed = output_->HasFailed();
  }
  if (!failed) mode_ = mode;
}

bool ZellRecordingImpl::Write(const ZellTrackingEvent& event, uint64_t* bytes_written) {
  frame_.Clear();
  TrackingEvent_ToPB(frame_, event, 0);
  const bool written =
      output_->Write(frame_, bytes_written) && (!(mode_ & ZellRecordingMode_FlushEachWrite) || output_->Flush());
  if (!written) Close();
  return written;
}

bool ZellRecordingImpl::ReadAhead(uint32_t& hand_count) {
  // A frame not taken yet is kept, so a caller whose buffer is too small can ask again without
  // losing it.
  if (!frame_pending_) {
    frame_.Clear();
    frame_pending_ = input_->Read(frame_);
  }
  if (!frame_pending_) return Close(), false;
  hand_count = static_cast<uint32_t>(frame_.hands_size());
  return true;
}

void ZellRecordingImpl::TakeFrame(ZellTrackingEvent& event) {
  TrackingEvent_FromPB(frame_, event, false);
  frame_pending_ = false;
}

bool ZellRecordingImpl::Close() {
  // Flushed before the stream goes, since its destructor can't report an error.
  const bool complete = !output_ || !IsWriting() || output_->Flush();
  mode_ = ZellRecordingMode_Closed;
  input_.reset();
  output_.reset();
  return complete;
}
