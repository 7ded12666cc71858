// The exported functions that give frames at any time, and the mapped points.
#include "client/exports/ApiCall.h"

using namespace zell;

eZellResult ZellGetFrameSize(ZellConnectionHandle connection, int64_t time, uint64_t* size) {
  // The null device passes through the Ex function's checks, which look only at the size pointer,
  // and the session's frames decide what it means. The other short forms in this file work alike.
  return PlainCall(__func__, [&] { return ZellGetFrameSizeEx(connection, nullptr, time, size); });
}

eZellResult ZellGetFrameSizeEx(ZellConnectionHandle connection, ZellDeviceHandle device, int64_t time, uint64_t* size) {
  // The size depends on how many hands there are at that time, so ask with the same device and
  // time as for the frame itself. A frame that arrives between the two calls can change the
  // answer, so be ready to ask again after BufferTooSmall.
  return GuardedCall(__func__, connection, size != nullptr, [&](ZellConnection& asked) {
    *size = asked.RequireSession()->frames().GetFrameSize(device, time);
    return eZellResult_Success;
  });
}

eZellResult ZellInterpolateFrame(ZellConnectionHandle connection, int64_t time, ZellTrackingEvent* frame,
                                 uint64_t size) {
  return PlainCall(__func__, [&] { return ZellInterpolateFrameEx(connection, nullptr, time, frame, size); });
}

eZellResult ZellInterpolateFrameEx(ZellConnectionHandle connection, ZellDeviceHandle device, int64_t time,
                                   ZellTrackingEvent* frame, uint64_t size) {
  return GuardedCall(__func__, connection, frame != nullptr, [&](ZellConnection& asked) {
    // InterpolateFrame has no result to look at: it reports failure by throwing, so Success is
    // reached only with a filled buffer. The size is that of the whole buffer, hands included.
    asked.RequireSession()->frames().InterpolateFrame(device, time, frame, size);
    return eZellResult_Success;
  });
}

eZellResult ZellInterpolateFrameFromTime(ZellConnectionHandle connection, int64_t target_time, int64_t source_time,
                                         ZellTrackingEvent* frame, uint64_t size) {
  return PlainCall(__func__, [&] {
    return ZellInterpolateFrameFromTimeEx(connection, nullptr, target_time, source_time, frame, size);
  });
}

eZellResult ZellInterpolateFrameFromTimeEx(ZellConnectionHandle connection, ZellDeviceHandle device,
                                           int64_t target_time, int64_t source_time, ZellTrackingEvent* frame,
                                           uint64_t size) {
  return GuardedCall(__func__, connection, frame != nullptr, [&](ZellConnection& asked) {
    // The target comes before the source, and both are plain int64_t, so a swap would compile
    // unnoticed. The hand count follows the target time, which makes target_time the one to ask
    // ZellGetFrameSizeEx about.
    asked.RequireSession()->frames().InterpolateFrameFromTime(device, target_time, source_time, frame, size);
    return eZellResult_Success;
  });
}

eZellResult ZellInterpolateHeadPose(ZellConnectionHandle connection, int64_t time, ZellHeadPoseEvent* pose) {
  return PlainCall(__func__, [&] { return ZellInterpolateHeadPoseEx(connection, nullptr, time, pose); });
}

eZellResult ZellInterpolateHeadPoseEx(ZellConnectionHandle, ZellDeviceHandle, int64_t, ZellHeadPoseEvent*) {
  // The answer is the same for any arguments, null ones too, and the pose isn't written.
  return PlainCall(__func__, [] { return eZellResult_Unsupported; });
}

eZellResult ZellInterpolateEyePositions(ZellConnectionHandle, int64_t, void*) {
  return PlainCall(__func__, [] { return eZellResult_Unsupported; });
}

eZellResult ZellGetPointMappingSize(ZellConnectionHandle connection, uint64_t* size) {
  // No argument is tested at this level. The size pointer goes on as it came, and the result of
  // the point mapping goes straight back to the caller.
  return GuardedCall(__func__, connection, true, [&](ZellConnection& asked) {
    return asked.RequireSession()->point_mapping().GetPointMappingSize(size);
  });
}

eZellResult ZellGetPointMapping(ZellConnectionHandle connection, ZellPointMapping* mapping, uint64_t* size) {
  return GuardedCall(__func__, connection, true, [&](ZellConnection& asked) {
    // Here too the code returned is that of the point mapping, not a fixed Success.
    return asked.RequireSession()->point_mapping().GetPointMapping(mapping, size);
  });
}
