// How every action talks to the server: one connection of its own, one request after the other, at most five seconds
// for each reply unless it says otherwise. Requests are JSON texts; a text that is no message throws
// std::invalid_argument before it is sent.
#pragma once

#include <chrono>
#include <optional>
#include <string>

#include "wire/control/DiagnosticMessage.h"
#include "wire/control/SynchronousDiagnosticConnection.h"

using kr::SynchronousDiagnosticConnection;

constexpr std::chrono::seconds usual_patience{5};

// The reply, which may carry an error; nothing when the server does not answer.
std::optional<DiagnosticMessage> TryAsk(SynchronousDiagnosticConnection& server, const std::string& request);

// The same, but throws when the server does not answer.
DiagnosticMessage Ask(SynchronousDiagnosticConnection& server, const DiagnosticMessage& request,
                      std::chrono::seconds patience = usual_patience);
DiagnosticMessage Ask(SynchronousDiagnosticConnection& server, const std::string& request);

// Throws also the error that the reply carries.
DiagnosticMessage Demand(SynchronousDiagnosticConnection& server, const std::string& request);
