#include "zellctl/Request.h"

#include <stdexcept>

std::optional<DiagnosticMessage> TryAsk(SynchronousDiagnosticConnection& server, const std::string& request) {
  return server.SendRequest(DiagnosticMessage::FromJson(request), usual_patience);
}

DiagnosticMessage Ask(SynchronousDiagnosticConnection& server, const DiagnosticMessage& request,
                      std::chrono::seconds patience) {
  const auto reply = server.SendRequest(request, patience);
  if (!reply)
    throw std::runtime_error("Failed to get a response from the server, is the Kestrover Tracking service running?");
  return *reply;
}

DiagnosticMessage Ask(SynchronousDiagnosticConnection& server, const std::string& request) {
  return Ask(server, DiagnosticMessage::FromJson(request));
}

DiagnosticMessage Demand(SynchronousDiagnosticConnection& server, const std::string& request) {
  DiagnosticMessage reply = Ask(server, request);
  if (reply.HasError()) throw std::runtime_error(reply.GetError());
  return reply;
}
