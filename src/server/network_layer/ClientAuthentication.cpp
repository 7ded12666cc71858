// How a client introduces itself, and the answer it gets.
#include <google/protobuf/io/coded_stream.h>
#include <google/protobuf/wire_format_lite.h>

#include <cstdio>
#include <tuple>

#include "foundation/log/Logger.h"
#include "foundation/system/Clock.h"
#include "foundation/system/Version.h"
#include "server/network_layer/ClientConnection.h"
#include "server/network_layer/EventMessages.h"

using namespace zell::Message;

namespace zell {

namespace {

struct Version {
  int major = 0, minor = 0, patch = 0;
};

std::optional<Version> read_protocol_version(const AuthenticateRequest& request) {
  if (!request.has_protocol_version()) {
    ZELL_LOG(server, debug, "Authentication request contains no software version information.");
    return std::nullopt;
  }
  Version version;
  // Nine digits fit into an int.
  if (std::sscanf(request.protocol_version().c_str(), "%9d.%9d.%9d", &version.major, &version.minor, &version.patch) !=
      3) {
    ZELL_LOG(server, info, "Authentication request contains wrong number of version tokens.");
    return std::nullopt;
  }
  return version;
}

bool is_compatible(const AuthenticateRequest& request, const std::optional<Version>& version) {
  if (!version) return false;
  if (version->major != 3) {
    const std::string text = fmt::format(
        "Authentication request - client version mismatch. \nClient protocol version:{}\nServer protocol version:{}\n"
        "Client software version:{}",
        request.protocol_version(), protocol_version, request.software_version());
    ZELL_LOG(server, error, "{}", text);
    ZELL_LOG(console, error, "{}", text);
    return false;
  }
  ZELL_LOG(console, info, "Client info, protocol {} software version {}", request.protocol_version(),
           request.software_version());
  return true;
}

bool knows_calibration_messages(const Version& version) {
  return std::tie(version.major, version.minor, version.patch) >= std::make_tuple(3, 1, 0);
}

// The parser puts an origin that it doesn't know aside.
std::optional<int32_t> unsupported_origin(const AuthenticateRequest& request) {
  using google::protobuf::internal::WireFormatLite;
  const std::string& fields = request.unknown_fields();
  google::protobuf::io::CodedInputStream stream(reinterpret_cast<const uint8_t*>(fields.data()),
                                                static_cast<int>(fields.size()));
  while (const uint32_t tag = stream.ReadTag()) {
    uint64_t value;
    if (tag == WireFormatLite::MakeTag(AuthenticateRequest::kOriginFieldNumber, WireFormatLite::WIRETYPE_VARINT)) {
      return stream.ReadVarint64(&value) ? std::optional(static_cast<int32_t>(value)) : std::nullopt;
    }
    if (!WireFormatLite::SkipField(&stream, tag)) break;
  }
  return std::nullopt;
}

}  // namespace

void ClientConnection::handleAuthenticateRequest(const AuthenticateRequest& request) {
  const std::optional<Version> version = read_protocol_version(request);
  Message::Message answer = BuildResponse(ResponseTypeScope::Authenticate);
  if (!is_compatible(request, version)) answer.mutable_response()->set_status(ResponseStatusScope::Error);
  AuthenticateResponse& response = *answer.mutable_response()->mutable_authenticate();
  response.set_client_id(client_id_);
  response.set_protocol_version(protocol_version);
  response.set_software_version(software_version);

  authenticated_ = true;
  calibration_messages_ = version && knows_calibration_messages(*version);
  if (request.has_origin()) {
    origin_ = request.origin();
  } else if (const auto origin = unsupported_origin(request)) {
    ZELL_LOG(console, warning, "Client request origin {} is not supported", *origin);
  }
  introduce(request);

  if (request.has_ping()) {
    response.mutable_heartbeat()->set_server_time(ZellClockNow());
    *response.mutable_heartbeat()->mutable_ping() = request.ping();
  }
  if (!sendMessage(Serialize(answer))) {
    ZELL_LOG(server, error, "Failed to authentication response message to tcp client.");
    return;
  }
  ZELL_LOG(console, info, "Starting 'ClientConnection' event");
  ZELL_LOG(
      server, info, "Client authenticated with protocol version {}, software version: {}, app name: {}, origin: {}",
      request.protocol_version(), request.software_version(), request.has_app_name() ? request.app_name() : "<Unknown>",
      origin_ == CoordinateOriginScope::ZellLegacy ? "device center" : "primary camera");
}

// The client layer answers with the device list and the policy flags, which therefore follow the authentication.
void ClientConnection::introduce(const AuthenticateRequest& request) {
  const auto connected = std::make_shared<ClientConnected>(client_id_);
  connected->multi_device_aware = request.capabilities() & ClientCapabilityScope::MultiDeviceAware;
  connected->fiducial_tracking = request.capabilities() & ClientCapabilityScope::FiducialTracking;
  connected->device_center_origin = origin_ == CoordinateOriginScope::ZellLegacy;
  ask(connected);

  JsonValue metadata;
  JsonValue::Parse(request.metadata(), metadata);
  if (const JsonValue* name = metadata.Find("headset_name")) {
    const auto update = std::make_shared<HeadsetNameUpdate>(client_id_);
    update->headset_name = name->AsString();
    ask(update);
  }
  ask(std::make_shared<DeviceListQuery>(client_id_));
  ask(std::make_shared<PolicyFlagUpdate>(client_id_));
}

}  // namespace zell
