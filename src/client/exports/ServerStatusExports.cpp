// Functions that ask the server about itself.
#include <exception>

#include "client/exports/ServerStatus.h"

namespace {

zell::ServerStatusRegistry& registry() {
  // One registry serves the whole process. It is made at the first call, which the language keeps
  // to a single thread.
  static zell::ServerStatusRegistry registry;
  return registry;
}

}  // namespace

eZellResult ZellGetServerStatus(uint32_t timeout_ms, ZellServerStatus** status) {
  if (!status) return eZellResult_InvalidArgument;
  // Exceptions must not reach a C caller. They end as NotAvailable, while an answer that is late
  // gives Timeout.
  try {
    return zell::GetZellServerStatus(registry(), std::chrono::milliseconds(timeout_ms), status);
  } catch (const std::exception&) {
    return eZellResult_NotAvailable;
  }
}

eZellResult ZellReleaseServerStatus(ZellServerStatus* status) {
  return registry().Remove(status) ? eZellResult_Success : eZellResult_InvalidArgument;
}
