// A server that says what a test tells it to, over the real transport, and an application that listens to it.
#pragma once

#include <gtest/gtest.h>
#include <unistd.h>

#include <algorithm>
#include <list>
#include <span>
#include <string>

#include "ZellC.h"
#include "foundation/system/Clock.h"
#include "foundation/threads/Mutex.h"
#include "tests/TemporaryDirectory.h"
#include "wire/net/LocalAsioServer.h"
#include "wire/protocol/Enumerations.h"

namespace zell {

inline constexpr std::chrono::seconds kPatience(60);  // far longer than anything takes

// Answers authentications, pings and requests for devices by itself; everything else a test answers. It may be stopped
// and started again.
class ScriptedServer : vek::net::ServerListener, vek::net::MessageObserver {
 public:
  using Request = Message::RequestTypeScope;
  using Response = Message::ResponseTypeScope;
  using Event = Message::EventTypeScope;

  // The welcome and the listener are in place before the server starts, so even the first client
  // finds them. With starts false, a test can change the public fields before it calls start().
  explicit ScriptedServer(bool starts = true) {
    welcome.set_client_id(7);
    welcome.set_protocol_version("3.1.0");
    welcome.set_software_version("6.2.1");
    context_->start();
    server_->addListener(this);
    if (starts) start();
  }
  // Server and context are stopped while the mutex and the list that the callbacks use still
  // exist; members are destroyed only after this body.
  ~ScriptedServer() override {
    stop();
    server_->removeListener(this);
    context_->stop();
  }
  void start() { server_->start(); }
  void stop() { server_->stop(); }

  // For ZellConnectionConfig.
  std::string settings() const {
    return R"({"tracking_server_ip": "", "tracking_server_pipe_name": ")" + path() + R"("})";
  }

  // The next request of the type; the ones before it are forgotten.
  Message::Message next(Request::RequestType type) {
    MutexLock lock(mutex_);
    std::list<Message::Message>::iterator found;
    // The search also sets found. The lock is held when the wait ends and until the return, so the
    // iterator stays valid.
    const auto has_come = [&]() ZELL_REQUIRES(mutex_) {
      found = std::find_if(requests_.begin(), requests_.end(),
                           [type](const Message::Message& message) { return message.request().type() == type; });
      return found != requests_.end();
    };
    if (!arrived_.wait_for(lock, kPatience, has_come)) throw std::runtime_error("The request never came");
    Message::Message message = std::move(*found);
    // With requests A, B and C waiting, next(B) gives B and leaves only C; a later next(A) waits
    // for a new A.
    requests_.erase(requests_.begin(), std::next(found));
    return message;
  }

  // All of these: to the client that came last, if any.
  void send(uint16_t type, const vek::net::DataView& bytes) {
    // Without a client the message is dropped silently. The mutex is not held during the sending.
    if (const auto client = latest_client()) client->send(type, bytes);
  }
  void send(std::span<const vek::net::SharedFrame> frames) {
    if (const auto client = latest_client()) client->sendShared(frames);
  }
  void send(const Message::Message& message) {
    const std::string bytes = message.SerializeAsString();
    // 1 is the message type that onClientConnected() observes and that the automatic answers use
    // too. The view only points into bytes, which has to live until send() returns.
    send(1, {bytes.data(), bytes.size()});
  }

  // Status 0 and no payload; the caller adds what belongs to the type.
  static Message::Message response(Response::ResponseType type) {
    Message::Message message;
    message.set_type(Message::MessageKindScope::Response);
    message.mutable_response()->set_type(type);
    message.mutable_response()->set_status(0);
    return message;
  }
  static Message::Message event(Event::EventType type) {
    Message::Message message;
    message.set_type(Message::MessageKindScope::Event);
    message.mutable_event()->set_type(type);
    return message;
  }
  void add_device(const std::string& serial) { devices.add_devices()->set_serial_number(serial); }

  // Change these while no client connects.
  Message::AuthenticateResponse welcome;
  int32_t status = 0;  // of the welcome
  Message::DeviceList devices;

 private:
  std::string path() const { return (directory_.path() / "server").string(); }

  std::shared_ptr<vek::net::Connection> latest_client() ZELL_EXCLUDES(mutex_) {
    // The caller gets a shared pointer of its own, so the connection stays alive while it is used
    // without the lock, even if a new client takes its place. client_ is not cleared when a client
    // leaves.
    const MutexLock lock(mutex_);
    return client_;
  }

  void onClientConnected(const std::shared_ptr<vek::net::Server>&,
                         const std::shared_ptr<vek::net::Connection>& connection) override {
    connection->addMessageObserver(1, this);
    const MutexLock lock(mutex_);
    client_ = connection;
  }

  void onMessage(const std::shared_ptr<vek::net::Connection>& connection, uint16_t,
                 const vek::net::DataView& payload) override {
    Message::Message message;
    // In a void function a failed ASSERT returns, so a message that cannot be parsed fails the
    // test and is neither answered nor kept.
    ASSERT_TRUE(message.ParseFromArray(payload.data, static_cast<int>(payload.size)));
    // The answer goes out before the request is listed: once next() gives a request, its automatic
    // answer has already been passed to the connection. Requests answered here are listed like the
    // others.
    if (const auto answer = answer_to(message.request())) {
      const std::string bytes = answer->SerializeAsString();
      connection->send(1, {bytes.data(), bytes.size()});
    }
    const MutexLock lock(mutex_);
    requests_.push_back(std::move(message));
    arrived_.notify_all();
  }

  // Reads welcome, status and devices without the lock, which is why they may change only while no
  // client connects. An empty result leaves the answer to the test, through send().
  std::optional<Message::Message> answer_to(const Message::Request& request) const {
    Message::Message answer;
    switch (request.type()) {
      case Request::Authenticate:
        answer = response(Response::Authenticate);
        answer.mutable_response()->set_status(status);
        *answer.mutable_response()->mutable_authenticate() = welcome;
        return answer;
      case Request::Ping:
        answer = response(Response::Heartbeat);
        answer.mutable_response()->mutable_heartbeat()->set_server_time(ZellClockNow());
        *answer.mutable_response()->mutable_heartbeat()->mutable_ping() = request.ping();
        return answer;
      case Request::Device:
        answer = response(Response::Device);
        *answer.mutable_response()->mutable_devices() = devices;
        return answer;
      default:
        return std::nullopt;
    }
  }

  // The order matters: server_ is made from context_ and path(), which needs directory_.
  // Destruction runs the other way, so the directory goes last.
  const TemporaryDirectory directory_;
  const std::shared_ptr<vek::net::AsioContext> context_ = std::make_shared<vek::net::AsioContext>();
  const std::shared_ptr<vek::net::LocalAsioServer> server_ =
      std::make_shared<vek::net::LocalAsioServer>(context_, path(), false);

  Mutex mutex_;
  Condition arrived_;
  std::list<Message::Message> requests_ ZELL_GUARDED_BY(mutex_);
  std::shared_ptr<vek::net::Connection> client_ ZELL_GUARDED_BY(mutex_);
};

// Uses nothing but the exported functions.
class Application {
 public:
  // Creates the connection without opening it, so a test can do that itself and look at the
  // result.
  explicit Application(const std::string& server_settings, uint32_t flags = 0, uint32_t origin = 0) {
    const ZellConnectionConfig config{sizeof config, flags, server_settings.c_str(), origin};
    EXPECT_EQ(ZellCreateConnection(&config, &connection), eZellResult_Success);
  }
  explicit Application(const ScriptedServer& server, uint32_t flags = 0) : Application(server.settings(), flags) {
    EXPECT_EQ(ZellOpenConnection(connection), eZellResult_Success);
  }
  ~Application() { ZellDestroyConnection(connection); }
  Application(const Application&) = delete;
  Application& operator=(const Application&) = delete;

  // Polls until there is an event of the type and gives its payload.
  template <typename Payload = void>
  const Payload* wait_for(eZellEventType type) {
    const auto deadline = std::chrono::steady_clock::now() + kPatience;
    while (std::chrono::steady_clock::now() < deadline) {
      // Events of other types are dropped, and after a timeout or an error polling goes on until
      // the deadline. The event stays in message until the next poll.
      if (ZellPollConnection(connection, 100, &message) == eZellResult_Success && message.type == type) {
        return static_cast<const Payload*>(message.payload);
      }
    }
    throw std::runtime_error("The event never came: " + std::to_string(type));
  }
  // The type of the next event, whatever it is.
  uint32_t next_event() {
    eZellResult result;
    // Only a timeout is repeated, with no limit in total. Any other failure ends the loop and
    // fails the expectation.
    do {
      result = ZellPollConnection(connection, 1000, &message);
    } while (result == eZellResult_Timeout);
    EXPECT_EQ(result, eZellResult_Success);
    return message.type;
  }

  ZellConnectionHandle connection = nullptr;
  ZellConnectionMessage message{};
};

}  // namespace zell
