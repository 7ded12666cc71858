#include "zellctl/Request.h"

#include <stdexcept>

DiagnosticMessage Ask(kr::SynchronousDiagnosticConnection& server, const DiagnosticMessage& request) {
  const auto reply = server.SendRequest(request, std::chrono::seconds(5));
  if (!reply)
    throw std::runtime_error("Failed to get a response from the server, is the Kestrover Tracking service running?");
  return *reply;
}
