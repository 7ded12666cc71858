#include "server/main/ServerMain.h"

#include <cstdlib>
#include <fstream>
#include <stdexcept>
#include <thread>
#include <utility>

#include "foundation/log/Logger.h"
#include "foundation/paths/Directories.h"
#include "foundation/system/SystemInfo.h"
#include "server/handlers/RequestHandlers.h"
#include "wire/net/AsioContext.h"
#include "wire/net/TCPAsioServer.h"

namespace zell {

ServerMain::ServerMain(Config config) : config_(std::move(config)) {
  create_directories();
  settings_ = std::make_unique<zell::Config>(GetHandTrackerConfigPath());
  make_device_layer();
  read_server_config();
  control_server_ = std::make_unique<BroadcastServerHost>();
  core_layer_ = std::make_unique<CoreLayer>(*settings_, *device_layer_, *this);
  client_layer_ = std::make_unique<ClientLayer>(*core_layer_);
  RegisterRequestHandlers(*control_server_, {*client_layer_, *core_layer_, *device_layer_,
                                             device_layer_->GetFakeDeviceManager(), *settings_});
  StartStatsCounter();
}

ServerMain::~ServerMain() {
  Stop();
}

void ServerMain::create_directories() {
  if (!CreateUserAccessibleDirectory())
    ZELL_LOG(console, warning,
             "Cannot create user accessible directory at: {}. Will not be able to save client configuration to disk",
             GetConfigDirectory());
  if (!CreateCrashDirectory())
    ZELL_LOG(console, warning,
             "Cannot create crash dump directory at: {}. Will not be able to save crash dumps to disk",
             GetCrashDirectory());
}

void ServerMain::make_device_layer() {
  device_layer_.reset(new DeviceLayer({}, true, true, true, true));
  const auto fake_devices = device_layer_->GetFakeDeviceManager();
  if (fake_devices && std::getenv("LIBVESK_FORCE_DEFAULT_FAKE_CAPTURE_DEVICE"))
    fake_devices->create_capture_device(MakeDefaultFakeDevice());
}

void ServerMain::read_server_config() {
  std::ifstream file(GetBinDirectory() + "/ServerConfig.json");
  JsonValue document;
  JsonValue::Read(file, document);
  config_.Apply(document);
  if (config_.pipe_name.empty()) config_.pipe_name = "Zell Tessaly";
  ZELL_LOG(console, info, "Server Listening Settings: IP {} Base Port {} Range {} Pipe Name \"{}\"", config_.ip_address,
           config_.port, config_.num_ports, config_.pipe_name);
}

// One for each port of the range; the network layer serves the first that is free.
std::vector<std::shared_ptr<vek::net::Server>> ServerMain::make_candidates() const {
  std::vector<std::shared_ptr<vek::net::Server>> candidates;
  constexpr int last_port = 65535;
  for (int port = config_.port; port < config_.port + config_.num_ports && port <= last_port; ++port) {
    const auto context = std::make_shared<vek::net::AsioContext>();
    context->start();
    // A host name that can't be resolved ends the start, and says why.
    const auto endpoint = vek::net::resolveEndpoint(context, config_.ip_address, static_cast<uint16_t>(port));
    try {
      if (!endpoint) throw std::runtime_error("no such address");
      const auto server = std::make_shared<vek::net::TCPAsioServer>(context, *endpoint);
      server->acceptor().set_option(asio::socket_base::reuse_address(true));
      candidates.push_back(server);
    } catch (const std::exception&) {
      ZELL_LOG(server, error, "Failed to create TCP candidate server on ip {} with port {}", config_.ip_address, port);
    }
  }
  return candidates;
}

bool ServerMain::start_network_layer() {
  network_failed_ = false;
  network_layer_ = std::make_unique<NetworkLayer>(*client_layer_, [this] { network_failed_ = true; });
  return network_layer_->start(make_candidates());
}

void ServerMain::start_control_server() try {
  const std::string port = settings_->GetString("broadcast_server_port", "1024");
  control_server_->Start(settings_->GetString("broadcast_server_ip", config_.ip_address), port);
} catch (const std::exception& error) {
  ZELL_LOG(console, warning, "Failed to start broadcast server: {}", error.what());
}

void ServerMain::StartStatsCounter() {
  auto service_config = OpenServiceConfig();
  stats_reporter_.emplace(ReadStatsPeriod(service_config));
}

void ServerMain::Start() {
  PrintSystemInfo();
  ZELL_LOG(server, info, "Starting Kestrover Tracking Server");
  if (state_ == State::Starting || state_ == State::Running) return;
  state_ = State::Starting;
  if (!stats_reporter_) StartStatsCounter();  // started again after a stop
  core_layer_->start();
  client_layer_->start();
  if (!start_network_layer()) {
    ZELL_LOG(server, error, "Network layer failed to start! Shutting down..");
    return Stop();
  }
  start_control_server();
  state_ = State::Running;
}

void ServerMain::Stop() {
  if (state_ == State::Stopping || state_ == State::Stopped) return;
  ZELL_LOG(server, info, "Stopping Kestrover Tracking Server");
  state_ = State::Stopping;
  control_server_->Stop();
  if (network_layer_) network_layer_->stop();
  client_layer_->stop();
  core_layer_->stop();
  stats_reporter_.reset();
  state_ = State::Stopped;
}

uint32_t ServerMain::RegisterCallback(const std::function<void()>& callback) {
  const MutexLock lock(callback_mutex_);
  callbacks_[next_callback_id_] = callback;
  return next_callback_id_++;
}

void ServerMain::UnregisterCallback(uint32_t id) {
  const MutexLock lock(callback_mutex_);
  callbacks_.erase(id);
}

void ServerMain::RunCallbacks() {
  if (network_failed_) return Stop();  // nobody could be served any more
  auto pause = std::chrono::milliseconds(500);
  {
    const MutexLock lock(callback_mutex_);
    for (const auto& [id, callback] : callbacks_) callback();
    // Other threads need this moment to get the lock.
    if (!callbacks_.empty()) pause = std::chrono::milliseconds(1);
  }
  std::this_thread::sleep_for(pause);
}

}  // namespace zell
