// Compiled as C++17: the websocket library is no valid C++20.
#include "server/control_server/BroadcastServer.h"

#include <poll.h>

#include <array>
#include <atomic>
#include <map>
#include <set>
#include <websocketpp/config/asio_no_tls.hpp>
#include <websocketpp/server.hpp>

#include "foundation/json/Utf8.h"
#include "foundation/log/Logger.h"
#include "server/control_server/Origin.h"
#include "server/control_server/TelemetryFrames.h"

namespace {

struct Settings : websocketpp::config::asio {
  static const size_t connection_read_buffer_size = 2048;
};
using Endpoint = websocketpp::server<Settings>;
using websocketpp::connection_hdl;
using websocketpp::frame::opcode::value;

constexpr size_t largest_request = 1 << 20;
// Telemetry that a connection, or the server's own thread, has not got rid of. Beyond it frames are left out.
constexpr size_t most_telemetry_waiting = 8 << 20;
constexpr size_t most_replies_waiting = 64 << 10;
constexpr int accept_again_after_ms = 100;

// An exception that leaves a callback would end the control channel for good.
template <typename Callback>
auto guarded(const char* event, Callback callback) {
  return [event, callback](connection_hdl handle, auto... arguments) {
    try {
      callback(handle, arguments...);
    } catch (const std::exception& error) {
      ZELL_LOG(console, warning, "Control connection failed in {}: {}", event, error.what());
    } catch (...) {
      ZELL_LOG(console, warning, "Control connection failed in {}", event);
    }
  };
}

// Whether the peer has taken what was sent to it; true as well when its connection is broken.
bool reads_replies(Endpoint::connection_type& peer) {
  pollfd socket{peer.get_raw_socket().native_handle(), POLLOUT, 0};
  return peer.get_buffered_amount() <= most_replies_waiting && poll(&socket, 1, 0) != 0;
}

}  // namespace

// The server from one start to its stop. The endpoint, its connections and the sets belong to the thread that runs it;
// senders on other threads read the counts and post.
class broadcast_server::Session {
 public:
  Session(ControlDispatcher& dispatcher, Counts& counts);

  void run(const std::string& ip, const std::string& port);
  void stop() { endpoint_.stop(); }

  void send_telemetry(Receivers receivers, value opcode, std::string frame);
  void send_notification(std::string text);

 private:
  using Handles = std::set<connection_hdl, std::owner_less<connection_hdl>>;

  void accept(const Endpoint::connection_ptr& peer);
  void on_open(const connection_hdl& handle);
  void on_close(const connection_hdl& handle);
  void on_message(const connection_hdl& handle, const std::string& text);
  bool accepts(const connection_hdl& handle);
  void refuse(const connection_hdl& handle);
  void add(Receivers receivers, const connection_hdl& handle);
  void forget_all();
  void send(const connection_hdl& handle, const std::string& payload, value opcode);
  void answer_last_ping(const connection_hdl& handle, const std::string& payload);
  void pause_unless_read(const connection_hdl& handle);
  void resume_once_read(const Endpoint::connection_ptr& peer);
  Endpoint::connection_ptr connection(const connection_hdl& handle);

  Handles& handles(Receivers receivers) { return handles_[static_cast<size_t>(receivers)]; }

  ControlDispatcher& dispatcher_;
  std::array<Handles, 4> handles_;
  Counts& counts_;                           // the sizes of handles_, for senders
  std::atomic<size_t> posted_telemetry_{0};  // bytes on their way to this thread
  Handles paused_;                           // not read from until their replies have gone
  std::map<connection_hdl, std::string, std::owner_less<connection_hdl>> pings_;  // still to be answered
  Endpoint endpoint_;  // last: its connections call back while it goes
};

broadcast_server::Session::Session(ControlDispatcher& dispatcher, Counts& counts)
    : dispatcher_(dispatcher), counts_(counts) {
  endpoint_.clear_access_channels(websocketpp::log::alevel::all);
  endpoint_.set_access_channels(websocketpp::log::alevel::fail);
  endpoint_.clear_error_channels(websocketpp::log::elevel::all);
  endpoint_.init_asio();
  endpoint_.set_reuse_addr(true);
  endpoint_.set_max_message_size(largest_request);
  endpoint_.set_max_http_body_size(largest_request);

  endpoint_.set_validate_handler([this](connection_hdl handle) { return accepts(handle); });
  endpoint_.set_http_handler(guarded("request", [this](const connection_hdl& handle) { refuse(handle); }));
  endpoint_.set_open_handler(guarded("open", [this](const connection_hdl& handle) { on_open(handle); }));
  endpoint_.set_close_handler(guarded("close", [this](const connection_hdl& handle) { on_close(handle); }));
  endpoint_.set_message_handler(
      guarded("message", [this](const connection_hdl& handle, const Endpoint::message_ptr& message) {
        on_message(handle, message->get_payload());
      }));
  endpoint_.set_ping_handler([this](const connection_hdl& handle, const std::string& payload) {
    answer_last_ping(handle, payload);
    return false;
  });
}

void broadcast_server::Session::run(const std::string& ip, const std::string& port) {
  endpoint_.listen(ip, port);
  accept(endpoint_.get_connection());
  while (!endpoint_.stopped()) {
    try {
      endpoint_.run();
    } catch (const std::exception& error) {
      ZELL_LOG(console, warning, "Control connection failed: {}", error.what());
    }
  }
  forget_all();
}

// In place of the library's own loop, which tries again without a pause when the process has no descriptor left.
void broadcast_server::Session::accept(const Endpoint::connection_ptr& peer) {
  endpoint_.async_accept(peer, [this, peer](const websocketpp::lib::error_code& error) {
    if (error) {
      endpoint_.set_timer(accept_again_after_ms, [this, peer](const websocketpp::lib::error_code&) { accept(peer); });
    } else {
      accept(endpoint_.get_connection());
      peer->start();
    }
  });
}

Endpoint::connection_ptr broadcast_server::Session::connection(const connection_hdl& handle) {
  websocketpp::lib::error_code gone;
  return endpoint_.get_con_from_hdl(handle, gone);
}

bool broadcast_server::Session::accepts(const connection_hdl& handle) try {
  const auto peer = connection(handle);
  if (peer && is_local_origin(peer->get_request_header("Origin"))) return true;
  refuse(handle);
  return false;
} catch (const std::exception&) {
  return false;
}

void broadcast_server::Session::refuse(const connection_hdl& handle) {
  if (const auto peer = connection(handle)) peer->set_status(websocketpp::http::status_code::forbidden);
}

void broadcast_server::Session::on_open(const connection_hdl& handle) {
  websocketpp::lib::error_code ignored;
  if (const auto peer = connection(handle)) peer->get_raw_socket().set_option(asio::ip::tcp::no_delay(true), ignored);
  add(Receivers::All, handle);
}

void broadcast_server::Session::add(Receivers receivers, const connection_hdl& handle) {
  handles(receivers).insert(handle);
  counts_[static_cast<size_t>(receivers)] = handles(receivers).size();
}

void broadcast_server::Session::on_close(const connection_hdl& handle) {
  paused_.erase(handle);
  for (size_t i = 0; i < handles_.size(); ++i) {
    handles_[i].erase(handle);
    counts_[i] = handles_[i].size();
  }
}

void broadcast_server::Session::forget_all() {
  for (Handles& handles : handles_) handles.clear();
  for (auto& count : counts_) count = 0;
}

void broadcast_server::Session::on_message(const connection_hdl& handle, const std::string& text) {
  ZELL_LOG(console, debug, "Message received from client: {}", text);
  const std::string reply = dispatcher_.Reply(text, [&](ControlDispatcher::Stream stream) {
    add(stream == ControlDispatcher::Stream::Images ? Receivers::Images : Receivers::FrameMetrics, handle);
  });
  ZELL_LOG(console, debug, "Sending response to client {}", reply);
  send(handle, zell::ReplaceInvalidUtf8(reply), websocketpp::frame::opcode::text);
  pause_unless_read(handle);
}

void broadcast_server::Session::send(const connection_hdl& handle, const std::string& payload, value opcode) {
  websocketpp::lib::error_code error;
  endpoint_.send(handle, payload, opcode, error);
  if (error)
    ZELL_LOG(console, warning, "Error returned when sending data: {}:{}", error.category().name(), error.value());
}

// One answer may stand for all pings that came in together. A read can bring thousands, and each answer is far larger
// in memory than its ping.
void broadcast_server::Session::answer_last_ping(const connection_hdl& handle, const std::string& payload) {
  if (pings_.insert_or_assign(handle, payload).second) {
    asio::post(endpoint_.get_io_service(), [this, handle] {
      const auto ping = pings_.extract(handle);
      websocketpp::lib::error_code closed;
      if (const auto peer = connection(handle)) peer->pong(ping.mapped(), closed);
    });
  }
  pause_unless_read(handle);
}

// A peer that asks without reading the answers is not read from until it has taken them.
void broadcast_server::Session::pause_unless_read(const connection_hdl& handle) {
  const auto peer = connection(handle);
  if (!peer || reads_replies(*peer) || !paused_.insert(handle).second) return;
  // Straight to the flag: the library's own call posts, and would leave a read under way beside the one that resumes.
  peer->handle_pause_reading();
  resume_once_read(peer);
}

// The wait holds the connection: with nothing to read or write, nobody else does. It ends when the connection does.
void broadcast_server::Session::resume_once_read(const Endpoint::connection_ptr& peer) {
  peer->get_raw_socket().async_wait(asio::socket_base::wait_write, [this, peer](const std::error_code&) {
    if (peer->get_state() != websocketpp::session::state::open) return;
    if (!reads_replies(*peer)) return resume_once_read(peer);
    paused_.erase(peer->get_handle());
    peer->handle_resume_reading();
  });
}

void broadcast_server::Session::send_telemetry(Receivers receivers, value opcode, std::string frame) {
  const size_t size = frame.size();
  if (posted_telemetry_ + size > most_telemetry_waiting) return;
  posted_telemetry_ += size;
  asio::post(endpoint_.get_io_service(), [this, receivers, opcode, frame = std::move(frame)] {
    posted_telemetry_ -= frame.size();
    // Prepared once: all receivers share its bytes, also while they wait to be written.
    const auto message = std::make_shared<Endpoint::message_ptr::element_type>(nullptr, opcode, frame.size());
    message->append_payload(frame);
    message->set_header(websocketpp::frame::prepare_header(
        websocketpp::frame::basic_header(opcode, frame.size(), true, false),
        websocketpp::frame::extended_header(frame.size())));
    message->set_prepared(true);
    for (const connection_hdl& handle : handles(receivers)) {
      const auto peer = connection(handle);
      if (peer && peer->get_buffered_amount() <= most_telemetry_waiting) peer->send(message);
    }
  });
}

void broadcast_server::Session::send_notification(std::string text) {
  asio::post(endpoint_.get_io_service(), [this, text = std::move(text)] {
    for (const connection_hdl& handle : handles(Receivers::All)) send(handle, text, websocketpp::frame::opcode::text);
  });
}

broadcast_server::broadcast_server() = default;
broadcast_server::~broadcast_server() = default;

std::shared_ptr<broadcast_server::Session> broadcast_server::session() const {
  std::lock_guard<std::mutex> lock(mutex_);
  return session_;
}

void broadcast_server::prepare() {
  auto session = std::make_shared<Session>(dispatcher_, counts_);
  std::lock_guard<std::mutex> lock(mutex_);
  session_.swap(session);
}

void broadcast_server::run(const std::string& ip, const std::string& port) {
  session()->run(ip, port);
}

void broadcast_server::stop() {
  session()->stop();
}

bool broadcast_server::HasImageSubscribers() {
  return has(Receivers::Images);
}

void broadcast_server::SendTrackingImage(int32_t width, int32_t height, const uint8_t* pixels) {
  if (!has(Receivers::Images)) return;
  session()->send_telemetry(Receivers::Images, websocketpp::frame::opcode::binary, image_frame(width, height, pixels));
}

void broadcast_server::SendTrackingImage(const cv::Mat& image) {
  if (!has(Receivers::Images) || image.empty()) return;
  session()->send_telemetry(Receivers::Images, websocketpp::frame::opcode::binary, image_frame(scale_.Apply(image)));
}

bool broadcast_server::HasPatchSubscribers() {
  return has(Receivers::Patches);
}

void broadcast_server::SendPatchImage(uint32_t count, uint32_t length, uint32_t depth, const float* values,
                                      size_t value_count, uint8_t index) {
  if (!has(Receivers::Patches)) return;
  session()->send_telemetry(Receivers::Patches, websocketpp::frame::opcode::binary,
                            patch_frame(count, length, depth, values, value_count, index));
}

void broadcast_server::SendHandPoseData(const float* values, size_t count) {
  if (!has(Receivers::All)) return;
  session()->send_telemetry(Receivers::All, websocketpp::frame::opcode::binary, hand_pose_frame(values, count));
}

void broadcast_server::SendNotification(const std::string& text, bool is_error) {
  if (!has(Receivers::All)) return;
  DiagnosticMessage notification("Notification");
  notification.SetPayload(text);
  if (is_error) notification.SetError(text);
  session()->send_notification(zell::ReplaceInvalidUtf8(notification.ToJson()));
}

void broadcast_server::SendFrameMetrics(const kr::TrackingHands& hands) {
  if (!has(Receivers::FrameMetrics)) return;
  session()->send_telemetry(Receivers::FrameMetrics, websocketpp::frame::opcode::text, frame_metrics_text(hands));
}
