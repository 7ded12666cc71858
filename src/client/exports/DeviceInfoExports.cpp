// The exported functions that describe an open device. They need no connection.
#include <algorithm>
#include <cstring>

#include "client/exports/ApiCall.h"
#include "client/session/ZellDevice.h"

eZellResult ZellGetDeviceInfo(ZellDeviceHandle device, ZellDeviceInfo* info) {
  return zell::UntracedCall(__func__, [&]() -> eZellResult {
    if (!device || !info) return eZellResult_InvalidArgument;
    // The caller's size is read before the next line replaces it with the size needed. A caller
    // with too small a record gets BufferTooSmall and finds the right size in the record; no other
    // field is touched.
    const uint32_t size = info->size;
    info->size = sizeof *info;
    if (size < sizeof *info) return eZellResult_BufferTooSmall;
    info->status = device->state()->status;
    info->product_id = device->description.product_id;
    info->baseline = device->description.baseline;
    info->info_1 = device->description.info_1;
    info->info_2 = device->description.info_2;
    info->info_3 = device->description.info_3;

    // serial_length is the capacity on the way in and the need on the way out, terminator
    // included. A serial of 11 characters needs 12, so a capacity of 11 gives BufferTooSmall. The
    // fields above are filled in by then.
    const uint32_t capacity = info->serial_length;
    info->serial_length = static_cast<uint32_t>(device->serial.size() + 1);
    // Without a buffer the call is a question for the length, and succeeds.
    if (!info->serial) return eZellResult_Success;
    if (capacity < info->serial_length) return eZellResult_BufferTooSmall;
    std::memcpy(info->serial, device->serial.c_str(), info->serial_length);
    return eZellResult_Success;
  });
}

eZellResult ZellGetDeviceTransform(ZellDeviceHandle device, float* transform) {
  if (!device || !transform) return eZellResult_InvalidArgument;
  // Holding the pointer keeps one state alive, so the test and the copy see the same one.
  const std::shared_ptr<const zell::DeviceState> state = device->state();
  if (!state->has_transform) {
    // The buffer must have room for 16 floats even when there is no transform, since it is cleared
    // then.
    std::fill_n(transform, 16, 0.0f);
    return eZellResult_Unsupported;
  }
  std::copy_n(state->transform.data(), 16, transform);
  return eZellResult_Success;
}

bool ZellDeviceTransformAvailable(ZellDeviceHandle device) {
  return device && device->state()->transform_available;
}

eZellResult ZellGetDeviceCameraCount(ZellDeviceHandle device, uint8_t* camera_count) {
  if (!device || !camera_count) return eZellResult_InvalidArgument;
  *camera_count = device->state()->camera_count;
  return eZellResult_Success;
}
