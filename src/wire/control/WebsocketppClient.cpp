// Compiled as C++17: the websocket library is no valid C++20.
#include "wire/control/WebsocketppClient.h"

#include <atomic>
#include <fstream>
#include <thread>
#include <websocketpp/client.hpp>
#include <websocketpp/config/asio_no_tls_client.hpp>

#include "foundation/json/JsonValue.h"
#include "foundation/log/Logger.h"
#include "foundation/paths/Directories.h"
#include "foundation/threads/Mutex.h"

namespace zell {
namespace {

using Endpoint = websocketpp::client<websocketpp::config::asio_client>;
using websocketpp::connection_hdl;

// Handles are weak pointers, which have no ==. Two are the same when neither sorts before the
// other by owner, and this still works when the connection itself is gone.
bool same(const connection_hdl& a, const connection_hdl& b) {
  return !a.owner_before(b) && !b.owner_before(a);
}

}  // namespace

// The endpoint and its connections are touched on the I/O thread alone; other threads post to it.
struct WebsocketppClient::Connection {
  // Defaults, which the settings file replaces and the constructor's arguments replace in turn.
  std::string ip = "127.0.0.1";
  std::string port = "1024";
  // Read on the I/O thread without a lock, hence set before Launch.
  MessageHandler on_text, on_binary;

  std::atomic<int64_t> retry_ms{1000};
  std::atomic<int64_t> check_ms{2000};
  std::atomic<bool> auto_reconnect{true};
  std::atomic<bool> connected{false};
  std::atomic<bool> attempting{false};  // one attempt at a time, or requests could go to one that never opens

  Endpoint endpoint;
  connection_hdl open;            // I/O thread only
  bool address_reported = false;  // I/O thread only; a wrong address stays wrong with every attempt

  Mutex stop_mutex;
  Condition stop_requested;
  bool stopping ZELL_GUARDED_BY(stop_mutex) = false;

  std::thread io_thread;
  std::thread supervisor;

  void read_settings();
  void attempt();
  void on_open(const connection_hdl& handle);
  void on_close(const connection_hdl& handle);
  void on_fail();
  void send(const std::string& text);
  bool sleep(int64_t milliseconds);  // false when the client stops
};

void WebsocketppClient::Connection::read_settings() {
  JsonValue settings;
  if (auto file = OpenHandTrackerConfig()) JsonValue::Read(file, settings);
  if (const JsonValue* member = settings.Find("broadcast_server_port")) port = member->AsString();
  if (const JsonValue* member = settings.Find("broadcast_server_ip")) ip = member->AsString();
}

// Runs with attempting set by Connect. Each outcome has to clear it: an error here, otherwise
// on_open or on_fail. While it stays set, every further Connect returns without doing anything.
void WebsocketppClient::Connection::attempt() {
  websocketpp::lib::error_code error;
  // In parts, since the address may be an IPv6 one, whose colons a text would need to set apart.
  const auto address = std::make_shared<websocketpp::uri>(false, ip, port, "/");
  const Endpoint::connection_ptr connection = endpoint.get_connection(address, error);
  if (error) {
    if (!address_reported) ZELL_LOG(console, error, "ControlPanel get connection error: {}", error.message());
    address_reported = true;
    attempting = false;
    return;
  }
  connection->set_open_handler([this](connection_hdl handle) { on_open(handle); });
  connection->set_close_handler([this](connection_hdl handle) { on_close(handle); });
  connection->set_fail_handler([this](connection_hdl) { on_fail(); });
  connection->set_message_handler([this](connection_hdl, Endpoint::message_ptr message) {
    const bool text = message->get_opcode() == websocketpp::frame::opcode::text;
    // Whatever is not text goes to on_binary, and a message without a handler is dropped. The
    // handler runs on the I/O thread, so one that blocks holds up all sending and receiving.
    if (const MessageHandler& handler = text ? on_text : on_binary) handler(message->get_payload());
  });
  endpoint.connect(connection);
}

void WebsocketppClient::Connection::on_open(const connection_hdl& handle) {
  ZELL_LOG(console, debug, "ControlPanel connection opened");
  websocketpp::lib::error_code ignored;
  // TCP would otherwise hold back small writes to gather them, which delays short messages. The
  // connection works without the option, so an error doesn't matter.
  if (const auto connection = endpoint.get_con_from_hdl(handle, ignored))
    connection->get_raw_socket().set_option(asio::ip::tcp::no_delay(true), ignored);
  open = handle;
  // Set before attempting is cleared. In the other order both would be false for a moment, and the
  // supervisor could start a second attempt.
  connected = true;
  attempting = false;
}

void WebsocketppClient::Connection::on_close(const connection_hdl& handle) {
  ZELL_LOG(console, debug, "ControlPanel connection closed");
  // A late close of an earlier connection must not mark the present one as closed.
  if (same(handle, open)) connected = false;
}

// Only an attempt fails; what was open once closes.
void WebsocketppClient::Connection::on_fail() {
  ZELL_LOG(console, debug, "ControlPanel connection failed");
  attempting = false;
}

// The connection may have closed since Send posted this. The error is then only logged, as the
// caller has long had its true.
void WebsocketppClient::Connection::send(const std::string& text) {
  websocketpp::lib::error_code error;
  endpoint.send(open, text, websocketpp::frame::opcode::text, error);
  if (error) ZELL_LOG(console, error, "ControlPanel send error: {}", error.message());
}

// Can be cut short, unlike a plain sleep: with a check interval of 2000 ms the destructor could
// otherwise wait 2 seconds for the supervisor. The condition also catches a stop that came before
// the wait.
bool WebsocketppClient::Connection::sleep(int64_t milliseconds) {
  MutexLock lock(stop_mutex);
  return !stop_requested.wait_for(lock, std::chrono::milliseconds(milliseconds),
                                  [this]() ZELL_REQUIRES(stop_mutex) { return stopping; });
}

WebsocketppClient::WebsocketppClient(const char* ip, const char* port) : connection_(new Connection) {
  Connection& self = *connection_;
  self.endpoint.clear_access_channels(websocketpp::log::alevel::all);
  self.endpoint.clear_error_channels(websocketpp::log::elevel::all);
  self.endpoint.init_asio();
  // Keeps run() from returning while there is no work, as before the first attempt; what is posted
  // later would then never run.
  self.endpoint.start_perpetual();
  self.read_settings();
  if (ip) self.ip = ip;
  if (port) self.port = port;
  // Started last, since the thread uses the endpoint and the address without a lock.
  self.io_thread = std::thread([&self] { self.endpoint.run(); });
}

WebsocketppClient::~WebsocketppClient() {
  Stop();
}

void WebsocketppClient::Connect() {
  // The exchange sets the flag and tells whether it was set already, so of several callers at the
  // same time just one posts an attempt.
  if (connection_->attempting.exchange(true)) return;
  asio::post(connection_->endpoint.get_io_service(), [this] { connection_->attempt(); });
}

void WebsocketppClient::Launch() {
  connection_->supervisor = std::thread([this] {
    Connection& self = *connection_;
    for (bool running = true; running;) {
      if (self.connected) {
        // The first connection that this thread sees ends its work; after a later loss nobody
        // tries again unless Connect is called.
        if (!self.auto_reconnect) return;
        running = self.sleep(self.check_ms);
      } else {
        // Does nothing while an attempt is still under way, so a retry interval shorter than an
        // attempt starts no second one.
        Connect();
        running = self.sleep(self.retry_ms);
      }
    }
  });
}

void WebsocketppClient::SetMessageHandler(MessageHandler handler) {
  connection_->on_text = std::move(handler);
}
void WebsocketppClient::SetBinaryMessageHandler(MessageHandler handler) {
  connection_->on_binary = std::move(handler);
}
bool WebsocketppClient::IsConnected() const {
  return connection_->connected;
}

bool WebsocketppClient::Send(const std::string& text) {
  if (!connection_->connected) return false;
  ZELL_LOG(console, debug, "ControlPanel sending message: {}", text);
  // The text is copied, because the caller's string may be gone when the I/O thread gets to it.
  asio::post(connection_->endpoint.get_io_service(), [this, text] { connection_->send(text); });
  return true;
}

// A sleep in progress keeps its length; the new interval counts from the next one. The same holds
// for the check interval.
void WebsocketppClient::SetRetryInterval(std::chrono::milliseconds interval) {
  connection_->retry_ms = interval.count();
}
void WebsocketppClient::SetCheckInterval(std::chrono::milliseconds interval) {
  connection_->check_ms = interval.count();
}
void WebsocketppClient::SetAutoReconnect(bool reconnect) {
  connection_->auto_reconnect = reconnect;
}

// Ends the supervisor first, since it posts attempts to the endpoint, and then the I/O thread. It
// must not be called from a message handler: that runs on the I/O thread, which can't join itself.
// The joinable tests allow a second call and a client that was never launched.
void WebsocketppClient::Stop() {
  Connection& self = *connection_;
  {
    const MutexLock lock(self.stop_mutex);
    // Set under the lock, so that it can't fall between the test and the wait in sleep, where the
    // notification would be lost.
    self.stopping = true;
  }
  self.stop_requested.notify_all();
  if (self.supervisor.joinable()) self.supervisor.join();
  self.endpoint.stop_perpetual();
  // Makes run() return even with a connection open; the line before only lets it return once the
  // work runs out.
  self.endpoint.stop();
  if (self.io_thread.joinable()) self.io_thread.join();
}

}  // namespace zell
