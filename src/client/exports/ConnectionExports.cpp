// The exported functions that make, run and end connections.
#include <cstring>

#include "client/exports/ApiCall.h"
#include "client/session/LiveConnections.h"
#include "foundation/system/Version.h"

using namespace zell;

// Clears the caller's handle before the later steps can fail, so the application finds null there
// unless the result is success.
eZellResult ZellCreateConnection(const ZellConnectionConfig* config, ZellConnectionHandle* connection) {
  return PlainCall(__func__, [&] {
    if (!connection) return eZellResult_InvalidArgument;
    *connection = nullptr;
    ZellConnectionConfig known{};  // the caller's record may be shorter
    if (config && config->size > sizeof known) return eZellResult_InvalidArgument;
    // Copies just the bytes the caller declared; the fields after them stay zero from the
    // initializer. A longer record was refused above, as it would overrun `known`.
    if (config) std::memcpy(&known, config, config->size);
    // PlainCall alone would turn an exception into eZellResult_InternalError; Guarded inside it
    // keeps the result that an api_exception carries.
    return Guarded([&] {
      JsonValue server_settings;
      if (known.server_settings) JsonValue::Parse(known.server_settings, server_settings);
      const auto made = std::make_shared<ZellConnection>(server_settings, known.flags, known.coordinate_origin);
      LiveConnections::instance().Add(made);
      *connection = new ZellConnectionBox{made};
      return eZellResult_Success;
    });
  });
}

eZellResult ZellOpenConnection(ZellConnectionHandle connection) {
  return GuardedCall(__func__, connection, true, [](ZellConnection& opened) {
    opened.OpenConnection();
    return eZellResult_Success;
  });
}

eZellResult ZellPollConnection(ZellConnectionHandle connection, uint32_t timeout_ms, ZellConnectionMessage* message) {
  return GuardedCall(__func__, connection, message != nullptr, [&](ZellConnection& polled) {
    message->type = eZellEventType_None;  // also when the poll fails
    return polled.Poll(timeout_ms, *message) ? eZellResult_Success : eZellResult_Timeout;
  });
}

eZellResult ZellGetConnectionInfo(ZellConnectionHandle connection, ZellConnectionInfo* info) {
  return PlainCall(__func__, connection, info != nullptr, [&](ZellConnection& described) {
    // The size is read before it is overwritten. A record too small gets back the size it needs
    // and no status; a larger one is accepted, and its size is set to that of this record.
    const bool fits = info->size >= sizeof *info;
    info->size = sizeof *info;
    if (!fits) return eZellResult_BufferTooSmall;
    info->status = described.GetConnectionStatus();
    return eZellResult_Success;
  });
}

eZellResult ZellGetVersion(ZellConnectionHandle connection, uint32_t part, ZellVersion* version) {
  return PlainCall(__func__, [&] {
    if (!version || part > eZellVersionPart_ServerProtocol) return eZellResult_InvalidArgument;
    // The client's own versions need no connection, so a null handle will do for them; the
    // server's parts go on to WithConnection.
    if (part == eZellVersionPart_ClientLibrary || part == eZellVersionPart_ClientProtocol) {
      *version =
          ZellConnection::ToVersion(part == eZellVersionPart_ClientLibrary ? software_version : protocol_version);
      return eZellResult_Success;
    }
    return WithConnection(connection, true, [&](ZellConnection& asked) { return asked.GetVersion(part, *version); });
  });
}

eZellResult ZellSetConnectionMetadata(ZellConnectionHandle connection, const char* metadata, uint32_t length) {
  // Folds a missing connection into the argument check, so a handle box without one gives
  // eZellResult_InvalidArgument instead of the eZellResult_NotConnected of WithConnection.
  const bool exists = connection && connection->connection;
  return PlainCall(__func__, connection, exists,
                   [&](ZellConnection& described) { return described.SetMetadata(std::string(metadata, length)); });
}

eZellResult ZellSetAllocator(ZellConnectionHandle connection, const ZellAllocator* allocator) {
  return GuardedCall(__func__, connection, true, [&](ZellConnection& changed) {
    changed.allocator().Set(allocator);
    return eZellResult_Success;
  });
}

void ZellCloseConnection(ZellConnectionHandle connection) {
  VoidCall(__func__, connection, [](ZellConnection& closed) { closed.CloseConnection(); });
}

// Closing comes first. VoidCall logs a std::exception and doesn't pass it on, so the delete is
// still reached. That frees the box and its reference; a call that has already copied the pointer
// keeps the connection alive until it returns.
void ZellDestroyConnection(ZellConnectionHandle connection) {
  VoidCall(__func__, connection, [&](ZellConnection&) { ZellCloseConnection(connection); });
  delete connection;
}
