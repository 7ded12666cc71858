// Functions for recordings of tracking frames.
#include "client/exports/ApiCall.h"
#include "client/frames/TrackingFrameBuffer.h"
#include "client/recording/ZellRecordingImpl.h"

eZellResult ZellRecordingOpen(ZellRecording* recording, const char* path, uint32_t mode) {
  return zell::UntracedCall(__func__, [&]() -> eZellResult {
    const bool reads = mode & ZellRecordingMode_Read, writes = mode & ZellRecordingMode_Write;
    // Exactly one of reading and writing must be asked for. With both bits or neither, the two are
    // equal and the call is refused.
    if (!recording || !path || reads == writes) return eZellResult_InvalidArgument;
    auto opened = std::make_unique<ZellRecordingImpl>(path, mode);
    // The constructor can't return a result, so failure shows as a mode other than the one asked
    // for. The object is then destroyed on return, and *recording isn't written.
    if (opened->mode() != mode) return eZellResult_InternalError;
    *recording = opened.release();
    return eZellResult_Success;
  });
}

eZellResult ZellRecordingClose(ZellRecording* recording) {
  return zell::UntracedCall(__func__, [&]() -> eZellResult {
    // Nothing to close counts as success.
    if (!recording || !*recording) return eZellResult_Success;
    // Ownership comes back here, so the object is destroyed even when Close fails. The handle is
    // dead after either result.
    const std::unique_ptr<ZellRecordingImpl> closed(*recording);
    return closed->Close() ? eZellResult_Success : eZellResult_InternalError;
  });
}

eZellResult ZellRecordingGetStatus(ZellRecording recording, ZellRecordingStatus* status) {
  if (!status) return eZellResult_InvalidArgument;
  // The status is filled in even for a null recording, as Closed, although the result is then
  // InvalidArgument.
  status->mode = recording ? recording->mode() : uint32_t{ZellRecordingMode_Closed};
  return recording ? eZellResult_Success : eZellResult_InvalidArgument;
}

eZellResult ZellRecordingWrite(ZellRecording recording, const ZellTrackingEvent* frame, uint64_t* bytes_written) {
  return zell::UntracedCall(__func__, [&]() -> eZellResult {
    if (!recording || !frame || !recording->IsWriting()) return eZellResult_InvalidArgument;
    // Cleared before the write, so that a failure doesn't leave the caller's old number. The
    // pointer may be null.
    if (bytes_written) *bytes_written = 0;
    return recording->Write(*frame, bytes_written) ? eZellResult_Success : eZellResult_InternalError;
  });
}

eZellResult ZellRecordingReadSize(ZellRecording recording, uint64_t* size) {
  return zell::UntracedCall(__func__, [&]() -> eZellResult {
    if (!recording || !size || !recording->IsReading()) return eZellResult_InvalidArgument;
    *size = 0;
    uint32_t hand_count = 0;
    // Gets the hand count of the next frame, from which the buffer's size follows.
    // ZellRecordingRead looks ahead once more, so the pair works only as long as a repeated
    // ReadAhead stays at the same frame.
    if (!recording->ReadAhead(hand_count)) return eZellResult_InternalError;
    *size = zell::TrackingFrameSize(hand_count);
    return eZellResult_Success;
  });
}

eZellResult ZellRecordingRead(ZellRecording recording, ZellTrackingEvent* frame, uint64_t size) {
  return zell::UntracedCall(__func__, [&]() -> eZellResult {
    if (!recording || !frame || !recording->IsReading()) return eZellResult_InvalidArgument;
    uint32_t hand_count = 0;
    if (!recording->ReadAhead(hand_count)) return eZellResult_InternalError;
    // The buffer has to be prepared for this many hands before TakeFrame fills it. If it is
    // refused here by an exception, the frame hasn't been taken yet.
    zell::PrepareTrackingFrame(frame, size, hand_count);
    recording->TakeFrame(*frame);
    return eZellResult_Success;
  });
}
