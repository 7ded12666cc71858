#pragma once

#include <memory>
#include <string>
#include <thread>

#include "server/control_server/BroadcastServer.h"
#include "wire/telemetry/TelemetryHost.h"

// Owns the control server and the thread that it runs on. The server's main object makes it before the layers and
// releases it after them, since they send telemetry through it.
class BroadcastServerHost : public TelemetryHost {
 public:
  BroadcastServerHost();
  ~BroadcastServerHost() override;

  void RegisterMessageHandler(std::shared_ptr<IMessageHandler> handler);
  void RegisterRawMessageHandler(std::shared_ptr<IRawMessageHandler> handler);
  void UnregisterMessageHandler(const std::shared_ptr<IMessageHandler>& handler);
  void UnregisterRawMessageHandler(const std::shared_ptr<IRawMessageHandler>& handler);

  // Returns at once. A failure to listen is logged by the thread and leaves the control channel off.
  void Start(const std::string& ip, const std::string& port);
  void Stop();

  std::shared_ptr<IImageStreaming> GetImageStreaming() override { return server_; }
  std::shared_ptr<IPatchStreaming> GetPatchStreaming() override { return server_; }
  std::shared_ptr<IHandPoseStreaming> GetHandPoseStreaming() override { return server_; }
  std::shared_ptr<INotificationSender> GetNotificationSender() override { return server_; }
  std::shared_ptr<IFrameMetricsSender> GetFrameMetricsSender() override { return server_; }

  void SetImageScalingEnabled(bool enabled) { server_->SetImageScalingEnabled(enabled); }
  float GetImageScaleFactor() const { return server_->GetImageScaleFactor(); }

 private:
  void StartHost(const std::string& ip, const std::string& port, const std::stop_token& stop);

  std::shared_ptr<broadcast_server> server_;
  std::jthread thread_;
};
