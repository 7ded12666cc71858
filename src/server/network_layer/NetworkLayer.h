// Brings what the client layer has for the applications to their connections.
#pragma once

#include <atomic>
#include <functional>
#include <memory>
#include <thread>
#include <vector>

#include "server/client_layer/IClientLayer.h"
#include "server/network_layer/ClientConnectionManager.h"
#include "server/network_layer/RateWindow.h"
#include "wire/net/Server.h"

namespace zell {

// One thread answers the requests of all clients and sends them their events. Nothing that a client does or fails to do
// makes it wait.
class NetworkLayer : public IClientEventOutHandler {
 public:
  // `on_failure` is called on the layer's thread when that thread has to end by itself: nobody is served from then on.
  NetworkLayer(IClientLayer& client_layer, std::function<void()> on_failure);
  ~NetworkLayer() override;
  NetworkLayer(const NetworkLayer&) = delete;
  NetworkLayer& operator=(const NetworkLayer&) = delete;

  // Once. Serves the first of the servers that can listen, and keeps it; false when there is none.
  bool start(const std::vector<std::shared_ptr<vek::net::Server>>& candidates);
  void stop();

  void process(const ClientCalibEvent& event) override;
  void process(const ClientImageEvent& event) override;
  void process(const ClientIMUEvent& event) override;
  void process(const ClientHeadPoseEvent& event) override;
  void process(const ClientTrackingEvent& event) override;
  void process(const ClientPolicyFlags& event) override;
  void process(const ClientDeviceList& event) override;
  void process(const ClientFiducialEvent& event) override;
  void process(const ClientDeviceTemperature& event) override;

 private:
  // How many events of a kind there were, and how many come in a second.
  template <size_t window>
  struct Rate {
    void count(int64_t timestamp);

    StatsCounter::Counter& total;
    StatsCounter::Counter& per_second;
    RateWindow<window> latest = {};
  };

  bool try_to_serve(const std::shared_ptr<vek::net::Server>& server);
  void poll_client_layer();
  void run_turn();
  bool handle_requests();  // false when there may be more
  template <class Action>
  void for_client(uint32_t client_id, Action action);
  void send_event(Message::Message message, const std::string& device_serial, const std::vector<uint32_t>& client_ids);

  IClientLayer& client_layer_;
  const std::function<void()> on_failure_;
  NetworkQueue network_queue_{"network_queue"};
  ClientConnectionManager clients_{client_layer_, network_queue_};
  std::shared_ptr<vek::net::Server> server_;

  StatsCounter::Counter& total_events_;
  StatsCounter::Counter& total_dark_frames_;
  Rate<10> images_;
  Rate<1000> imu_samples_;
  Rate<10> tracking_frames_;

  std::atomic<bool> stopping_ = false;
  std::jthread thread_;
};

}  // namespace zell
