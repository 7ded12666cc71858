#include "server/control_server/BroadcastServer.h"

#include <opencv2/core/mat.hpp>

#include "foundation/json/Utf8.h"
#include "server/control_server/TelemetryFrames.h"

void broadcast_server::run(const std::string& ip, const std::string& port, const std::stop_token& stop) {
  const auto session = ControlSession::Make(dispatcher_);
  const std::stop_callback end(stop, [&] { session->stop(); });
  struct Published {
    broadcast_server& server;
    ~Published() { server.set_session(nullptr); }
  } published{*this};
  set_session(session);
  session->run(ip, port);
}

void broadcast_server::set_session(std::shared_ptr<ControlSession> session) {
  const zell::MutexLock lock(mutex_);
  session_.swap(session);
}

std::shared_ptr<ControlSession> broadcast_server::session_with(Receivers receivers) const {
  const zell::MutexLock lock(mutex_);
  return session_ && session_->has(receivers) ? session_ : nullptr;
}

bool broadcast_server::HasImageSubscribers() {
  return session_with(Receivers::Images) != nullptr;
}

void broadcast_server::SendTrackingImage(int32_t width, int32_t height, const uint8_t* pixels) {
  if (const auto session = session_with(Receivers::Images))
    session->send_binary(Receivers::Images, image_frame(width, height, pixels));
}

void broadcast_server::SendTrackingImage(const cv::Mat& image) {
  if (image.empty()) return;
  if (const auto session = session_with(Receivers::Images))
    session->send_binary(Receivers::Images, image_frame(scale_.Apply(image)));
}

bool broadcast_server::HasPatchSubscribers() {
  return session_with(Receivers::Patches) != nullptr;
}

void broadcast_server::SendPatchImage(uint32_t count, uint32_t length, uint32_t depth, const float* values,
                                      size_t value_count, uint8_t index) {
  if (const auto session = session_with(Receivers::Patches))
    session->send_binary(Receivers::Patches, patch_frame(count, length, depth, values, value_count, index));
}

void broadcast_server::SendHandPoseData(const float* values, size_t count) {
  if (const auto session = session_with(Receivers::All))
    session->send_binary(Receivers::All, hand_pose_frame(values, count));
}

void broadcast_server::SendNotification(const std::string& text, bool is_error) {
  const auto session = session_with(Receivers::All);
  if (!session) return;
  DiagnosticMessage notification("Notification");
  notification.SetPayload(text);
  if (is_error) notification.SetError(text);
  session->notify(zell::ReplaceInvalidUtf8(notification.ToJson()));
}

void broadcast_server::SendFrameMetrics(const kr::TrackingHands& hands) {
  if (const auto session = session_with(Receivers::FrameMetrics))
    session->send_text(Receivers::FrameMetrics, frame_metrics_text(hands));
}
