// The exported functions that steer the server: policies, tracking modes, pausing and settings.
#include "client/exports/ApiCall.h"

using namespace zell;

eZellResult ZellSetPolicyFlags(ZellConnectionHandle connection, uint64_t set, uint64_t clear) {
  // There is no call wrapper at this level, so the name passed on by __func__ is that of the Ex
  // function. The other short forms in this file do the same.
  return ZellSetPolicyFlagsEx(connection, nullptr, set, clear);
}

eZellResult ZellSetPolicyFlagsEx(ZellConnectionHandle connection, ZellDeviceHandle device, uint64_t set,
                                 uint64_t clear) {
  // A flag can't be set and cleared at once: set 6 with clear 2 share the bit 2 and are refused.
  // Both masks may be 0. The test covers all 64 bits, before the casts below keep the lower 32.
  return GuardedCall(__func__, connection, (set & clear) == 0, [&](ZellConnection& changed) {
    changed.SetPolicyFlags(device, static_cast<uint32_t>(set), static_cast<uint32_t>(clear));
    return eZellResult_Success;
  });
}

eZellResult ZellSetTrackingMode(ZellConnectionHandle connection, uint32_t mode) {
  return ZellSetTrackingModeEx(connection, nullptr, mode);
}

eZellResult ZellSetTrackingModeEx(ZellConnectionHandle connection, ZellDeviceHandle device, uint32_t mode) {
  // The mode is an index into this table, so the order of the entries is part of the interface.
  // Mode 0 sets nothing and clears both flags; mode 2 sets ScreenTopTracking and clears
  // HeadMountedTracking. A flag for a new mode has to join kAllFlags too, or it would stay set
  // after a change to another mode.
  constexpr uint32_t kModeFlags[] = {0, eZellPolicyFlag_HeadMountedTracking, eZellPolicyFlag_ScreenTopTracking};
  constexpr uint32_t kAllFlags = eZellPolicyFlag_HeadMountedTracking | eZellPolicyFlag_ScreenTopTracking;
  // This bound keeps the lookups in the body inside the table.
  return GuardedCall(__func__, connection, mode < std::size(kModeFlags), [&](ZellConnection& changed) {
    changed.SetTrackingPolicy(device, kModeFlags[mode], kAllFlags & ~kModeFlags[mode]);
    return eZellResult_Success;
  });
}

eZellResult ZellGetTrackingMode(ZellConnectionHandle connection) {
  return ZellGetTrackingModeEx(connection, nullptr);
}

eZellResult ZellGetTrackingModeEx(ZellConnectionHandle connection, ZellDeviceHandle device) {
  return GuardedCall(__func__, connection, true, [&](ZellConnection& asked) {
    // Success means that the request was made. The mode itself isn't returned by this call.
    asked.RequireSession()->RequestTrackingMode(device);
    return eZellResult_Success;
  });
}

eZellResult ZellSetPause(ZellConnectionHandle connection, bool pause) {
  return GuardedCall(__func__, connection, true, [&](ZellConnection& changed) {
    changed.RequireSession()->SetPause(pause);
    return eZellResult_Success;
  });
}

eZellResult ZellSetClassifierThresholds(ZellConnectionHandle connection, float acquire, float release) {
  return ZellSetClassifierThresholdsEx(connection, nullptr, acquire, release);
}

eZellResult ZellSetClassifierThresholdsEx(ZellConnectionHandle connection, ZellDeviceHandle device, float acquire,
                                          float release) {
  const bool exists = connection && connection->connection;
  return GuardedCall(__func__, connection, exists, [&](ZellConnection& changed) {
    // The session is required before the values are judged, so a call without one fails for that
    // reason even when the thresholds are wrong as well.
    const auto session = changed.RequireSession();
    // Both ends, 0 and 1, are allowed. NaN fails the comparisons and is refused. The two
    // thresholds aren't compared with each other.
    const auto is_share = [](float value) { return value >= 0 && value <= 1; };
    if (!is_share(acquire) || !is_share(release)) return eZellResult_InvalidArgument;
    session->SetClassifierThresholds(device, acquire, release);
    return eZellResult_Success;
  });
}

eZellResult ZellRequestConfigValue(ZellConnectionHandle connection, const char* key, uint32_t* request_id) {
  return GuardedCall(__func__, connection, key != nullptr, [&](ZellConnection& asked) {
    const uint32_t id = asked.RequireSession()->RequestConfigValue(key);
    // The id is optional: with a null request_id the request is still made, but the caller can't
    // learn its number.
    if (request_id) *request_id = id;
    return eZellResult_Success;
  });
}

eZellResult ZellSaveConfigValue(ZellConnectionHandle connection, const char* key, const ZellVariant* value,
                                uint32_t* request_id) {
  // A variant of type None holds nothing to save. The test of value has to stand before the one
  // that reads its type.
  const bool arguments = key && value && value->type != eZellValueType_None;
  return GuardedCall(__func__, connection, arguments, [&](ZellConnection& changed) {
    const uint32_t id = changed.RequireSession()->SaveConfigValue(key, *value);
    if (request_id) *request_id = id;
    return eZellResult_Success;
  });
}
