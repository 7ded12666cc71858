// The conversation with the server over one established connection.
#pragma once

#include <atomic>
#include <memory>
#include <string>

#include "client/DeviceCalibrations.h"
#include "client/DeviceTable.h"
#include "client/DispatchQueue.h"
#include "client/FrameStores.h"
#include "client/IPCEndPoint.h"
#include "client/PointMappingStore.h"
#include "client/PolledEvent.h"
#include "client/TimestampCorrection.h"

namespace zell {

class ZellConnection;

// Owns all that is known about the server: the devices, their calibrations and frames, the mapped points, the server's
// clock and the policies in force. A new connection to the server begins with a new session.
//
// The polling thread reads messages and runs the queued calls; requests may come from any thread.
class ZellSession {
 public:
  ZellSession(std::weak_ptr<ZellConnection> connection, std::shared_ptr<glue::IPCEndPoint> endpoint);
  ~ZellSession();

  bool IsAuthenticated() const;
  bool IsDisconnected() const { return endpoint_->isDisconnected(); }

  // The server's set of subscriptions becomes that of the device table after this change. eZellResult_NotAvailable when
  // it can't be sent; throws eZellResult_NotAuthenticated.
  eZellResult UpdateSubscriptions(const std::string& serial, bool subscribe, bool clear_first);

  // --- For the parts of the session

  std::shared_ptr<ZellConnection> connection() const { return connection_.lock(); }  // null when it is gone
  uint32_t requested_origin() const { return requested_origin_; }                    // an eZellCoordinateOrigin
  uint32_t policy_flags() const { return policy_flags_; }                            // in force for the session

  // Polling thread only. A queued call may set the event; each runs in a poll of its own if it does.
  PolledEvent& event() { return event_; }
  DispatchQueue& queue() { return queue_; }

  const TimestampCorrection& clock() const { return clock_; }
  DeviceTable& devices() { return devices_; }
  DeviceCalibrations& calibrations() { return calibrations_; }
  FrameStores& frames() { return frames_; }
  PointMappingStore& point_mapping() { return point_mapping_; }

 private:
  const std::weak_ptr<ZellConnection> connection_;
  const std::shared_ptr<glue::IPCEndPoint> endpoint_;
  const uint32_t requested_origin_;
  std::atomic<uint32_t> policy_flags_{0};

  PolledEvent event_;
  TimestampCorrection clock_;
  DeviceTable devices_{*this};
  DeviceCalibrations calibrations_{*this};
  FrameStores frames_;
  PointMappingStore point_mapping_;
  DispatchQueue queue_;
};

}  // namespace zell
