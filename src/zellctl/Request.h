// How every action talks to the server: one connection of its own, one request, at most five seconds for its reply.
#pragma once

#include "wire/control/DiagnosticMessage.h"
#include "wire/control/SynchronousDiagnosticConnection.h"

// Throws when the server does not answer. The reply may still carry an error.
DiagnosticMessage Ask(kr::SynchronousDiagnosticConnection& server, const DiagnosticMessage& request);
