#include "server/control_server/BroadcastServerHost.h"

#include "foundation/log/Logger.h"

BroadcastServerHost::BroadcastServerHost() : server_(std::make_shared<broadcast_server>()) {
  SetInstance(this);
}

BroadcastServerHost::~BroadcastServerHost() {
  Stop();
  SetInstance(nullptr);
}

void BroadcastServerHost::RegisterMessageHandler(std::shared_ptr<IMessageHandler> handler) {
  server_->dispatcher().Register(std::move(handler));
}

void BroadcastServerHost::RegisterRawMessageHandler(std::shared_ptr<IRawMessageHandler> handler) {
  server_->dispatcher().Register(std::move(handler));
}

void BroadcastServerHost::UnregisterMessageHandler(const std::shared_ptr<IMessageHandler>& handler) {
  server_->dispatcher().Unregister(handler);
}

void BroadcastServerHost::UnregisterRawMessageHandler(const std::shared_ptr<IRawMessageHandler>& handler) {
  server_->dispatcher().Unregister(handler);
}

void BroadcastServerHost::Start(const std::string& ip, const std::string& port) {
  if (thread_.joinable()) return;
  thread_ = std::jthread([this, ip, port](const std::stop_token& stop) { StartHost(ip, port, stop); });
}

void BroadcastServerHost::StartHost(const std::string& ip, const std::string& port, const std::stop_token& stop) try {
  ZELL_LOG(console, info, "Running telemetry server on {}:{}", ip, port);
  server_->run(ip, port, stop);
} catch (const std::exception& error) {
  ZELL_LOG(console, error, "Exception Broadcast Server failed to start and will be disabled {}", error.what());
}

void BroadcastServerHost::Stop() {
  thread_ = {};  // asks it to stop and waits
}
