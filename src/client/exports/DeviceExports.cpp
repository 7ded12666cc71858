// The exported functions that choose devices and ask the server about them.
#include <algorithm>
#include <iterator>

#include "client/exports/ApiCall.h"
#include "client/session/LiveConnections.h"
#include "data/ProductIds.h"

using namespace zell;

// A null array passes only together with a count of 0. A null array with a count of 5 fails the
// check, and so does a null count, which is tested first because the rest reads through it.
eZellResult ZellGetDeviceList(ZellConnectionHandle connection, ZellDeviceRef* devices, uint32_t* count) {
  const bool arguments = count && (devices || *count == 0);
  return PlainCall(__func__, connection, arguments, [&](ZellConnection& asked) {
    const auto session = asked.GetSession();
    // A missing session is answered here with NotConnected, so this question doesn't go through
    // RequireSession as the others do.
    return session ? session->devices().GetDeviceList(devices, count) : eZellResult_NotConnected;
  });
}

eZellResult ZellOpenDevice(ZellDeviceRef device, ZellDeviceHandle* handle) {
  return PlainCall(__func__, [&] {
    if (!handle) return eZellResult_InvalidArgument;
    return Guarded([&] {
      // The reference carries its connection only as a handle, so it is looked up among the live
      // connections before anything is asked of it. A handle that isn't found and a connection
      // without a session both end as UnknownDevice, and *handle stays as it was.
      const auto connection = LiveConnections::instance().Find(device.handle);
      const auto session = connection ? connection->GetSession() : nullptr;
      if (!session) return eZellResult_UnknownDevice;
      *handle = session->devices().GetDevice(device.id).Detach();
      // Detach leaves the device's reference with the application, which gives it back through
      // ZellCloseDevice.
      return eZellResult_Success;
    });
  });
}

void ZellCloseDevice(ZellDeviceHandle device) {
  VoidCall(__func__, [&] {
    // Closing a null handle does nothing.
    if (device) device->Release();
  });
}

eZellResult ZellSetPrimaryDevice(ZellConnectionHandle connection, ZellDeviceHandle device, bool unsubscribe_others) {
  return PlainCall(__func__, connection, device != nullptr, [&](ZellConnection& changed) {
    // device->serial is read without a test of its own, so this relies on PlainCall not running
    // the body when its condition is false. The same holds for the two functions below.
    changed.RequireSession()->SetPrimaryDevice(device->serial, unsubscribe_others);
    return eZellResult_Success;
  });
}

eZellResult ZellSubscribeEvents(ZellConnectionHandle connection, ZellDeviceHandle device) {
  return PlainCall(__func__, connection, device != nullptr, [&](ZellConnection& changed) {
    // Subscribing and unsubscribing differ only in the first of the two flags.
    changed.RequireSession()->UpdateSubscriptions(device->serial, true, false);
    return eZellResult_Success;
  });
}

eZellResult ZellUnsubscribeEvents(ZellConnectionHandle connection, ZellDeviceHandle device) {
  return PlainCall(__func__, connection, device != nullptr, [&](ZellConnection& changed) {
    changed.RequireSession()->UpdateSubscriptions(device->serial, false, false);
    return eZellResult_Success;
  });
}

eZellResult ZellSetDeviceHints(ZellConnectionHandle connection, ZellDeviceHandle device, const char* const* hints) {
  // Only the connection and the hints are checked. A null device goes on to the session as it is,
  // unlike in the functions above.
  const bool exists = connection && connection->connection;
  return PlainCall(__func__, connection, exists && hints, [&](ZellConnection& asked) {
    asked.RequireSession()->SetDeviceHints(device, hints);
    return eZellResult_Success;
  });
}

eZellResult ZellGetDeviceFrameRate(ZellConnectionHandle connection, float* frame_rate) {
  return PlainCall(__func__, [&] { return ZellGetDeviceFrameRateEx(connection, nullptr, frame_rate); });
}

eZellResult ZellGetDeviceFrameRateEx(ZellConnectionHandle connection, ZellDeviceHandle device, float* frame_rate) {
  // The device may be null here, which is how the function above asks. *frame_rate is written only
  // once the value is there, so an exception on the way leaves it alone.
  return PlainCall(__func__, connection, frame_rate != nullptr, [&](ZellConnection& asked) {
    *frame_rate = asked.RequireSession()->devices().GetDeviceFrameRate(device);
    return eZellResult_Success;
  });
}

eZellResult ZellGetDeviceTemperatures(ZellConnectionHandle connection, const float** temperatures, int32_t* count) {
  return PlainCall(__func__, [&] { return ZellGetDeviceTemperaturesEx(connection, nullptr, temperatures, count); });
}

eZellResult ZellGetDeviceTemperaturesEx(ZellConnectionHandle connection, ZellDeviceHandle device,
                                        const float** temperatures, int32_t* count) {
  return PlainCall(__func__, connection, temperatures && count, [&](ZellConnection& asked) {
    // The application receives a pointer to the values and not a copy in memory of its own.
    const bool found = asked.RequireSession()->devices().GetDeviceTemperatures(device, temperatures, count);
    return found ? eZellResult_Success : eZellResult_NotAvailable;
  });
}

const char* ZellDevicePIDToString(uint32_t product_id) {
  const auto product = std::find_if(std::begin(kProducts), std::end(kProducts),
                                    [product_id](const Product& known) { return known.id == product_id; });
  // An unknown id gives null, so callers have to test the result before they print it. A known one
  // gives the table's own text, which must not be freed.
  return product == std::end(kProducts) ? nullptr : product->name;
}

eZellResult ZellTelemetryProfiling(ZellConnectionHandle connection, const ZellTelemetryRecord* record) {
  return GuardedCall(__func__, connection, record != nullptr, [&](ZellConnection& told) {
    told.RequireSession()->TelemetryProfiling(*record);
    return eZellResult_Success;
  });
}

uint64_t ZellTelemetryGetNow() {
  return 0;
}
