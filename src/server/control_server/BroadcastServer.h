#pragma once

#include <memory>
#include <stop_token>
#include <string>

#include "foundation/threads/Mutex.h"
#include "server/control_server/ControlDispatcher.h"
#include "server/control_server/ControlSession.h"
#include "server/control_server/ImageScale.h"
#include "wire/telemetry/TelemetrySenders.h"

// Answers control requests and sends telemetry to whoever subscribed. The senders may be called from any thread; they
// build nothing when nobody listens. A connection that does not read its telemetry misses frames rather than filling
// the server's memory, and one that does not read its replies is not read from until it does.
class broadcast_server : public IImageStreaming,
                         public IPatchStreaming,
                         public IHandPoseStreaming,
                         public INotificationSender,
                         public IFrameMetricsSender {
 public:
  ControlDispatcher& dispatcher() { return dispatcher_; }

  // Serves on the calling thread until the stop. Throws when it cannot listen. May be called again afterwards.
  void run(const std::string& ip, const std::string& port, const std::stop_token& stop);

  void SetImageScalingEnabled(bool enabled) { scale_.SetEnabled(enabled); }
  float GetImageScaleFactor() const { return scale_.factor(); }

  bool HasImageSubscribers() override;
  void SendTrackingImage(int32_t width, int32_t height, const uint8_t* pixels) override;
  void SendTrackingImage(const cv::Mat& image) override;
  bool HasPatchSubscribers() override;  // never any: subscriptions are refused
  void SendPatchImage(uint32_t count, uint32_t length, uint32_t depth, const float* values, size_t value_count,
                      uint8_t index) override;
  void SendHandPoseData(const float* values, size_t count) override;
  void SendNotification(const std::string& text, bool is_error) override;
  void SendFrameMetrics(const kr::TrackingHands& hands) override;

 private:
  std::shared_ptr<ControlSession> session_with(Receivers receivers) const;  // null when nobody would receive it
  void set_session(std::shared_ptr<ControlSession> session);

  ControlDispatcher dispatcher_;
  ImageScale scale_;
  mutable zell::Mutex mutex_;
  std::shared_ptr<ControlSession> session_ ZELL_GUARDED_BY(mutex_);  // while it runs
};
