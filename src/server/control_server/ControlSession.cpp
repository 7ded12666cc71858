#include "server/control_server/ControlSession.h"

#include <charconv>
#include <stdexcept>

#include "foundation/json/Utf8.h"
#include "server/control_server/ControlDispatcher.h"
#include "server/control_server/Origin.h"
#include "server/control_server/PingAnswers.h"
#include "server/control_server/TelemetryReceivers.h"
#include "server/control_server/UnreadReplies.h"

namespace {

constexpr size_t largest_request = 256 << 10;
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

// The resolver would take such a port modulo 65536. Names of services pass.
void check_port(const std::string& port) {
  unsigned number = 0;
  const auto [end, error] = std::from_chars(port.data(), port.data() + port.size(), number);
  if (error == std::errc::result_out_of_range || number > 65535)
    throw std::out_of_range("port " + port + " is above 65535");
}

class WebsocketSession : public ControlSession {
 public:
  explicit WebsocketSession(ControlDispatcher& dispatcher);

  void run(const std::string& ip, const std::string& port) override;
  void stop() override { endpoint_.stop(); }

  bool has(Receivers receivers) const override { return telemetry_.has(receivers); }
  void send_binary(Receivers receivers, std::string frame) override {
    telemetry_.send(receivers, websocketpp::frame::opcode::binary, std::move(frame));
  }
  void send_text(Receivers receivers, std::string text) override {
    telemetry_.send(receivers, websocketpp::frame::opcode::text, std::move(text));
  }
  void notify(std::string text) override { telemetry_.send_to_all(std::move(text)); }

 private:
  // On the thread that runs the session.
  void accept(const ControlPeer& peer);
  bool accepts(const connection_hdl& handle);
  void refuse(const connection_hdl& handle);
  void on_open(const connection_hdl& handle);
  void on_close(const connection_hdl& handle);
  void on_ping(const connection_hdl& handle, const std::string& payload);
  void on_message(const connection_hdl& handle, const std::string& text);

  ControlDispatcher& dispatcher_;
  TelemetryReceivers telemetry_{endpoint_};
  PingAnswers pings_{endpoint_};
  UnreadReplies unread_replies_;
  ControlEndpoint endpoint_;  // last: its connections call back while it goes
};

WebsocketSession::WebsocketSession(ControlDispatcher& dispatcher) : dispatcher_(dispatcher) {
  endpoint_.clear_access_channels(websocketpp::log::alevel::all);
  endpoint_.set_access_channels(websocketpp::log::alevel::fail);
  endpoint_.clear_error_channels(websocketpp::log::elevel::all);  // peers could write thousands of lines with few bytes
  endpoint_.init_asio();
  endpoint_.set_reuse_addr(true);
  endpoint_.set_max_message_size(largest_request);
  endpoint_.set_max_http_body_size(largest_request);

  endpoint_.set_validate_handler([this](connection_hdl handle) { return accepts(handle); });
  endpoint_.set_http_handler(guarded("request", [this](const connection_hdl& handle) { refuse(handle); }));
  endpoint_.set_open_handler(guarded("open", [this](const connection_hdl& handle) { on_open(handle); }));
  endpoint_.set_close_handler(guarded("close", [this](const connection_hdl& handle) { on_close(handle); }));
  endpoint_.set_message_handler(
      guarded("message", [this](const connection_hdl& handle, const ControlEndpoint::message_ptr& message) {
        on_message(handle, message->get_payload());
      }));
  endpoint_.set_ping_handler([this](const connection_hdl& handle, const std::string& payload) {
    on_ping(handle, payload);
    return false;  // the library's own answer isn't wanted
  });
}

void WebsocketSession::run(const std::string& ip, const std::string& port) {
  check_port(port);
  endpoint_.listen(ip, port);
  accept(endpoint_.get_connection());
  while (!endpoint_.stopped()) {
    try {
      endpoint_.run();
    } catch (const std::exception& error) {
      ZELL_LOG(console, warning, "Control connection failed: {}", error.what());
    }
  }
}

// In place of the library's own loop, which tries again without a pause when the process has no descriptor left.
void WebsocketSession::accept(const ControlPeer& peer) {
  endpoint_.async_accept(peer, [this, peer](const websocketpp::lib::error_code& error) {
    if (error) {
      endpoint_.set_timer(accept_again_after_ms, [this, peer](const websocketpp::lib::error_code&) { accept(peer); });
    } else {
      accept(endpoint_.get_connection());
      peer->start();
    }
  });
}

bool WebsocketSession::accepts(const connection_hdl& handle) try {
  const ControlPeer peer = find_peer(endpoint_, handle);
  if (peer && is_local_origin(peer->get_request_header("Origin"))) return true;
  refuse(handle);
  return false;
} catch (const std::exception&) {
  return false;
}

void WebsocketSession::refuse(const connection_hdl& handle) {
  if (const ControlPeer peer = find_peer(endpoint_, handle))
    peer->set_status(websocketpp::http::status_code::forbidden);
}

void WebsocketSession::on_open(const connection_hdl& handle) {
  websocketpp::lib::error_code ignored;
  if (const ControlPeer peer = find_peer(endpoint_, handle))
    peer->get_raw_socket().set_option(asio::ip::tcp::no_delay(true), ignored);
  telemetry_.add(Receivers::All, handle);
}

void WebsocketSession::on_close(const connection_hdl& handle) {
  unread_replies_.forget(handle);
  telemetry_.remove(handle);
}

void WebsocketSession::on_ping(const connection_hdl& handle, const std::string& payload) {
  pings_.answer(handle, payload);
  if (const ControlPeer peer = find_peer(endpoint_, handle)) unread_replies_.pause_unless_read(peer);
}

void WebsocketSession::on_message(const connection_hdl& handle, const std::string& text) {
  ZELL_LOG(console, debug, "Message received from client: {}", text);
  const std::string reply = dispatcher_.Reply(text, [&](ControlDispatcher::Stream stream) {
    telemetry_.add(stream == ControlDispatcher::Stream::Images ? Receivers::Images : Receivers::FrameMetrics, handle);
  });
  ZELL_LOG(console, debug, "Sending response to client {}", reply);
  websocketpp::lib::error_code error;
  endpoint_.send(handle, zell::ReplaceInvalidUtf8(reply), websocketpp::frame::opcode::text, error);
  if (error) warn_unsent(error);
  if (const ControlPeer peer = find_peer(endpoint_, handle)) unread_replies_.pause_unless_read(peer);
}

}  // namespace

std::shared_ptr<ControlSession> ControlSession::Make(ControlDispatcher& dispatcher) {
  return std::make_shared<WebsocketSession>(dispatcher);
}
