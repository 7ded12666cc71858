#pragma once

#include <chrono>
#include <deque>
#include <memory>
#include <optional>

#include "foundation/threads/Mutex.h"
#include "wire/control/DiagnosticMessage.h"
#include "wire/control/SocketClient.h"

namespace kr {

// Blocking requests to the control server. It exists only in the connected state: the constructor throws when the
// server has not answered after about four seconds.
class SynchronousDiagnosticConnection {
 public:
  SynchronousDiagnosticConnection();
  ~SynchronousDiagnosticConnection();

  // The reply whose type equals the request's, or nothing when none came in time or before the connection ended.
  std::optional<DiagnosticMessage> SendRequest(const DiagnosticMessage& request, std::chrono::milliseconds timeout);

 private:
  void queue_reply(const std::string& text);

  zell::Mutex mutex_;
  zell::Condition replied_;
  std::deque<DiagnosticMessage> replies_ ZELL_GUARDED_BY(mutex_);  // oldest first
  std::unique_ptr<zell::SocketClient> client_;                     // last: its thread calls queue_reply
};

}  // namespace kr
