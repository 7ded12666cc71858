/*
 * Turns the messages of a socket into blocking requests. The client's thread parses and queues
 * what comes in, while SendRequest sends and then sleeps until the queue holds a reply of the same
 * type, the time is up or the connection has ended. The type alone links a reply to its request,
 * so requests of one type must not overlap.
 */
#include "wire/control/SynchronousDiagnosticConnection.h"

#include <algorithm>
#include <stdexcept>
#include <thread>

#include "wire/control/WebsocketppClient.h"

using namespace std::chrono_literals;

namespace kr {

SynchronousDiagnosticConnection::SynchronousDiagnosticConnection() {
  auto client = std::make_unique<zell::WebsocketppClient>();
  client->SetRetryInterval(2ms);
  client->SetCheckInterval(5ms);
  client->SetAutoReconnect(false);
  client->SetMessageHandler([this](const std::string& text) { queue_reply(text); });
  client->Launch();
  client_ = std::move(client);

  std::this_thread::sleep_for(20ms);
  // Four pauses lie between five checks, so the constructor gives up after 20 ms + 4 * 1 s, about
  // 4 seconds.
  constexpr int checks = 5;
  for (int check = 1; !client_->IsConnected(); ++check) {
    if (check == checks)
      throw std::runtime_error("Socket could not connect to Kestrover Tracking Service after 5 attempts.");
    std::this_thread::sleep_for(1s);
  }
}

SynchronousDiagnosticConnection::~SynchronousDiagnosticConnection() = default;

void SynchronousDiagnosticConnection::queue_reply(const std::string& text) try {
  DiagnosticMessage reply = DiagnosticMessage::FromJson(text);
  {
    const zell::MutexLock lock(mutex_);
    replies_.push_back(std::move(reply));
  }
  replied_.notify_all();
} catch (const std::exception&) {
  // Not a control message: nobody waits for it.
}

std::optional<DiagnosticMessage> SynchronousDiagnosticConnection::SendRequest(const DiagnosticMessage& request,
                                                                              std::chrono::milliseconds timeout) {
  const auto answers = [&](const DiagnosticMessage& reply) { return reply.GetType() == request.GetType(); };
  zell::MutexLock lock(mutex_);
  std::erase_if(replies_, answers);  // late replies to requests that gave up

  // Released so that the client's thread can queue replies meanwhile. One that comes before the
  // lock is back is found by the first test of has_come.
  lock.unlock();
  const auto deadline = std::chrono::steady_clock::now() + timeout;
  client_->Send(request.ToJson());
  lock.lock();

  auto reply = replies_.end();
  const auto has_come = [&]() ZELL_REQUIRES(mutex_) {
    reply = std::find_if(replies_.begin(), replies_.end(), answers);
    return reply != replies_.end();
  };
  for (bool waiting = true; waiting;) {
    // Asked first: what came before the end of the connection is found below.
    const bool connected = client_->IsConnected();
    // The end of the connection notifies nobody, hence a look every 100 ms. A timeout of 250 ms
    // gives looks at about 100, 200 and 250 ms.
    const auto next_look = std::min(deadline, std::chrono::steady_clock::now() + 100ms);
    waiting = !replied_.wait_until(lock, next_look, has_come) && connected && next_look < deadline;
  }
  if (reply == replies_.end()) return std::nullopt;
  DiagnosticMessage answer = std::move(*reply);
  replies_.erase(reply);
  return answer;
}

}  // namespace kr
