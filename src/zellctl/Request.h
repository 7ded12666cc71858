// How every action talks to the server: one connection of its own, one request after the other, at most five seconds
// for each reply. Requests are JSON texts; a text that is no message throws std::invalid_argument before it is sent.
#pragma once

#include <optional>
#include <string>

#include "wire/control/DiagnosticMessage.h"
#include "wire/control/SynchronousDiagnosticConnection.h"

using kr::SynchronousDiagnosticConnection;

// The reply, which may carry an error; nothing when the server does not answer.
std::optional<DiagnosticMessage> TryAsk(SynchronousDiagnosticConnection& server, const std::string& request);

// The same, but throws when the server does not answer.
DiagnosticMessage Ask(SynchronousDiagnosticConnection& server, const DiagnosticMessage& request);
DiagnosticMessage Ask(SynchronousDiagnosticConnection& server, const std::string& request);

// Throws also the error that the reply carries.
DiagnosticMessage Demand(SynchronousDiagnosticConnection& server, const std::string& request);
