// The server as one object: it builds all layers, starts and stops them in order, and runs the main loop's callbacks.
#pragma once

#include <atomic>
#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <vector>

#include "cameras/device_layer/DeviceLayer.h"
#include "foundation/config/Config.h"
#include "foundation/system/UIThreadRegistry.h"
#include "foundation/threads/Mutex.h"
#include "server/client_layer/ClientLayer.h"
#include "server/control_server/BroadcastServerHost.h"
#include "server/core_layer/CoreLayer.h"
#include "server/main/ServerConfig.h"
#include "server/main/StatsReporter.h"
#include "server/network_layer/NetworkLayer.h"

namespace zell {

// main() owns the one server and calls everything but the registry from its thread. The members stand in the order in
// which the layers build on each other, so that each outlives those that use it.
class ServerMain : public UIThreadRegistry {
 public:
  using Config = ServerConfig;

  // Builds the whole server without starting it. Throws what a layer throws that can't be built.
  explicit ServerMain(Config config);
  ~ServerMain() override;
  ServerMain(const ServerMain&) = delete;
  ServerMain& operator=(const ServerMain&) = delete;

  // After a failed start the server is not running. A running server stays as it is.
  void Start();
  void Stop();
  bool IsRunning() const { return state_ == State::Running; }

  uint32_t RegisterCallback(const std::function<void()>& callback) override;
  void UnregisterCallback(uint32_t id) override;
  // One turn of the main loop: runs the registered callbacks; without any it takes half a second.
  void RunCallbacks();

 private:
  enum class State : uint32_t { Starting, Running, Stopping, Stopped };

  static void create_directories();
  void make_device_layer();
  void read_server_config();
  std::vector<std::shared_ptr<vek::net::Server>> make_candidates() const;
  bool start_network_layer();
  void start_control_server();
  void StartStatsCounter();

  State state_ = State::Stopped;
  Config config_;

  Mutex callback_mutex_;  // held while the callbacks run
  std::map<uint32_t, std::function<void()>> callbacks_ ZELL_GUARDED_BY(callback_mutex_);
  uint32_t next_callback_id_ ZELL_GUARDED_BY(callback_mutex_) = 0;

  std::unique_ptr<zell::Config> settings_;
  std::unique_ptr<BroadcastServerHost> control_server_;  // the layers below send telemetry through it
  std::unique_ptr<DeviceLayer> device_layer_;
  std::unique_ptr<CoreLayer> core_layer_;
  std::unique_ptr<ClientLayer> client_layer_;
  std::atomic<bool> network_failed_ = false;
  std::unique_ptr<NetworkLayer> network_layer_;  // a new one for each start

  std::optional<StatsReporter> stats_reporter_;  // runs from construction until Stop
};

}  // namespace zell
