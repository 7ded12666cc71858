// The websocket server of the control channel. The websocket library stays inside the source file.
#pragma once

#include <array>
#include <atomic>
#include <memory>
#include <mutex>
#include <string>

#include "server/control_server/ControlDispatcher.h"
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
  broadcast_server();
  ~broadcast_server() override;

  ControlDispatcher& dispatcher() { return dispatcher_; }

  // One turn is prepare, then run on a thread, which serves until stop. run throws when it cannot listen.
  void prepare();
  void run(const std::string& ip, const std::string& port);
  void stop();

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
  class Session;
  enum class Receivers { All, Images, FrameMetrics, Patches };
  using Counts = std::array<std::atomic<size_t>, 4>;  // by Receivers

  bool has(Receivers receivers) const { return counts_[static_cast<size_t>(receivers)] != 0; }
  std::shared_ptr<Session> session() const;

  ControlDispatcher dispatcher_;
  ImageScale scale_;
  Counts counts_{};  // kept by the session, so that senders without receivers pay one load
  mutable std::mutex mutex_;
  std::shared_ptr<Session> session_;  // guarded by mutex_; empty before the first turn
};
