// The way from cameras and tracking to the control server, which stands above them.
#pragma once

#include <atomic>
#include <memory>

#include "wire/telemetry/TelemetrySenders.h"

// The control server's host implements this. It announces itself as the last step of its construction and takes that
// back before it goes; the server releases it after everything that sends telemetry.
class TelemetryHost {
 public:
  virtual ~TelemetryHost() = default;

  virtual std::shared_ptr<IImageStreaming> GetImageStreaming() = 0;
  virtual std::shared_ptr<IPatchStreaming> GetPatchStreaming() = 0;
  virtual std::shared_ptr<IHandPoseStreaming> GetHandPoseStreaming() = 0;
  virtual std::shared_ptr<INotificationSender> GetNotificationSender() = 0;
  virtual std::shared_ptr<IFrameMetricsSender> GetFrameMetricsSender() = 0;

  // The process-wide host; null when there is none, and nothing is sent then.
  static TelemetryHost* GetInstance() { return instance().load(); }

 protected:
  static void SetInstance(TelemetryHost* host) { instance().store(host); }

 private:
  static std::atomic<TelemetryHost*>& instance() {
    static std::atomic<TelemetryHost*> host{nullptr};
    return host;
  }
};
