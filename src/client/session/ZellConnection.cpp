#include "client/session/ZellConnection.h"

#include <google/protobuf/stubs/logging.h>

#include <sstream>
#include <thread>

#include "client/ApiCallTrace.h"
#include "client/ApiException.h"
#include "client/session/LiveConnections.h"
#include "client/transport/LocalIPCClient.h"
#include "client/transport/NetIPCClient.h"
#include "foundation/paths/Directories.h"
#include "foundation/system/Version.h"

namespace zell {

using namespace std::chrono_literals;

namespace {

constexpr auto kPauseAfterRefusal = 1s;
constexpr auto kRound = 2ms;        // between two looks at servers that have yet to welcome the client
constexpr auto kIdleRound = 100ms;  // while no server has answered; a new session ends it

void tell_event(ZellSession& session, ZellConnectionMessage& message) {
  const PolledEvent& event = session.event();
  message.type = event.type();
  message.payload = event.payload();
  message.device_id = event.device_id;
}

}  // namespace

ZellConnection::ZellConnection(const JsonValue& server_settings, uint32_t flags, uint32_t coordinate_origin)
    : flags_(flags), coordinate_origin_(coordinate_origin) {
  ApiCallTrace trace(__func__);
  google::protobuf::SetLogHandler(nullptr);  // what peers send is no matter for the application's output
  server_ = ServerAddress::Read(GetBinDirectory() + "/client_config.json", server_settings);
  trace.DropThrough();
}

ZellConnection::~ZellConnection() {
  ApiCallTrace trace(__func__);
  LiveConnections::instance().Remove(this);
  CloseConnection();
  trace.DropThrough();
}

// --- Opening and closing

void ZellConnection::OpenConnection() {
  ApiCallTrace trace(__func__);
  const MutexLock lock(poll_mutex_);
  open();
  trace.DropThrough();
}

void ZellConnection::open() {
  {
    const MutexLock lock(options_mutex_);
    opened_ = true;
    server_version_.reset();
    server_protocol_version_.reset();
  }
  close_candidates();
  if (!io_) io_ = std::make_shared<vek::net::AsioContext>();
  if (server_.UsesTcp()) add_net_clients();
  add_candidate(kLocalSocket, std::make_shared<glue::LocalIPCClient>(io_, server_.pipe_name));
}

void ZellConnection::add_net_clients() {
  const ServerAddress::PortRange ports = server_.Ports();
  if (ports.size() == 0) {
    ZELL_LOG(console, error, "Cannot add ports to \"{}\" as range is invalid. {} >= {}", server_.host, ports.first,
             ports.end);
  }
  for (int64_t port = ports.first; port < ports.end; ++port) {
    add_candidate(static_cast<int>(port),
                  std::make_shared<glue::NetIPCClient>(io_, server_.host, static_cast<uint16_t>(port)));
  }
}

void ZellConnection::add_candidate(int port, std::shared_ptr<glue::IPCClient> transport) {
  const auto candidate = std::make_shared<Candidate>();
  transport->setConnectCallback(
      [self = weak_from_this(), weak = std::weak_ptr(candidate)](std::shared_ptr<glue::IPCEndPoint> endpoint) {
        const auto connection = self.lock();
        const auto candidate = weak.lock();
        if (connection && candidate) connection->begin_session(*candidate, std::move(endpoint));
      });
  candidate->transport = std::move(transport);
  candidates_[port] = candidate;
}

void ZellConnection::close_candidates() {
  for (const auto& [port, candidate] : candidates_) {
    if (candidate->transport) candidate->transport->close();
  }
  candidates_.clear();
}

void ZellConnection::CloseConnection() {
  ApiCallTrace trace(__func__);
  const MutexLock lock(poll_mutex_);
  if (transport_) transport_->close();
  transport_.reset();
  std::shared_ptr<ZellSession> ending;
  {
    const MutexLock session_lock(session_mutex_);
    ending.swap(session_);
  }
  if (ending) ending->Close();
  close_candidates();
  if (io_) io_->stop();
  io_.reset();
  refused_session_.reset();
  previous_session_.reset();
  trace.DropThrough();
}

// --- Polling

bool ZellConnection::Poll(uint32_t timeout_ms, ZellConnectionMessage& message) {
  if (!poll_mutex_.try_lock()) throw api_exception(eZellResult_ConcurrentPoll);
  const MutexLock lock(poll_mutex_, std::adopt_lock);
  ApiCallTrace trace(__func__);
  message = {.size = sizeof message, .type = eZellEventType_None, .payload = nullptr, .device_id = 0};
  const std::chrono::milliseconds timeout(timeout_ms);
  const TimePoint now = std::chrono::steady_clock::now();

  previous_session_ = std::exchange(refused_session_, nullptr);
  if (previous_session_ && previous_session_->PollEvent(now)) {
    tell_event(*previous_session_, message);
    return trace.Return(true);
  }
  if (const std::shared_ptr<ZellSession> session = GetSession()) {
    return trace.Return(poll_session(session, now + timeout, message));
  }
  if (candidates_.empty()) throw api_exception(eZellResult_NotConnected);
  return trace.Return(poll_candidates(now, timeout, message));
}

bool ZellConnection::poll_session(const std::shared_ptr<ZellSession>& session, TimePoint deadline,
                                  ZellConnectionMessage& message) {
  if (!session->PollEvent(deadline)) return false;
  tell_event(*session, message);
  if (message.type != eZellEventType_ConnectionLost) return true;
  {
    const MutexLock lock(session_mutex_);
    session_.reset();
  }
  previous_session_ = session;
  transport_->close();
  transport_.reset();
  open();
  return true;
}

bool ZellConnection::poll_candidates(TimePoint start, std::chrono::milliseconds timeout,
                                     ZellConnectionMessage& message) {
  const bool tcp = server_.UsesTcp();
  const auto ports = tcp ? server_.Ports() : ServerAddress::PortRange{kLocalSocket, kLocalSocket + 1};
  const TimePoint deadline = start + timeout;
  // All ports share the beginning of the poll; the later ones are then only looked at.
  const TimePoint port_deadline = start + timeout / std::max<int64_t>(ports.size(), 1);
  do {
    const uint64_t sessions_made = count_sessions();
    bool answered = false;
    for (int64_t port = ports.first; port < ports.end; ++port) {
      const auto session = poll_candidate(static_cast<int>(port), port_deadline);
      if (!session) continue;
      answered = true;
      if (!session->IsAuthenticated() || session->IsDisconnected()) continue;
      tell_event(*session, message);
      establish(static_cast<int>(port), session);
      return true;
    }
    const TimePoint now = std::chrono::steady_clock::now();
    if (answered) {
      std::this_thread::sleep_until(std::min(deadline, now + kRound));
    } else {
      wait_for_session(sessions_made, std::min(deadline, now + kIdleRound));
    }
  } while (std::chrono::steady_clock::now() < deadline);
  if (!tcp && server_.is_default_pipe) {
    server_ = ServerAddress();
    server_.is_default_pipe = false;
    add_net_clients();
  }
  return false;
}

std::shared_ptr<ZellSession> ZellConnection::poll_candidate(int port, TimePoint deadline) {
  const auto found = candidates_.find(port);
  if (found == candidates_.end()) return nullptr;
  Candidate& candidate = *found->second;
  std::shared_ptr<ZellSession> session;
  {
    const MutexLock lock(candidate.mutex);
    session = candidate.session;
  }
  if (!session) {
    try_connect(port, candidate);
    return nullptr;
  }
  try {
    session->PollEvent(deadline);  // reads the server's welcome
  } catch (const api_exception&) {
    if (session->IsRefused()) {
      refused_session_ = session;
      candidate.next_attempt = std::chrono::steady_clock::now() + kPauseAfterRefusal;
    }
    throw;
  }
  if (session->IsDisconnected()) {
    const MutexLock lock(candidate.mutex);
    candidate.session.reset();  // the next look connects anew
  }
  return session;
}

void ZellConnection::try_connect(int port, const Candidate& candidate) {
  if (candidate.transport->isConnected() || std::chrono::steady_clock::now() < candidate.next_attempt) return;
  ZELL_LOG(console, debug, "Trying to connect to port {}", port);
  io_->start();  // with the first
  candidate.transport->connect();
}

void ZellConnection::begin_session(Candidate& candidate, std::shared_ptr<glue::IPCEndPoint> endpoint) {
  auto session = std::make_shared<ZellSession>(shared_from_this(), std::move(endpoint));
  std::string metadata;
  {
    const MutexLock lock(options_mutex_);
    session->SetInitialPolicyFlags(saved_policy_flags_ | (images_wanted_ ? eZellPolicyFlag_Images : 0));
    metadata = metadata_;
  }
  session->Authenticate(flags_, metadata);
  {
    const MutexLock lock(candidate.mutex);
    candidate.session.swap(session);
  }
  const MutexLock lock(session_mutex_);
  ++sessions_made_;
  session_made_.notify_all();
}

uint64_t ZellConnection::count_sessions() const {
  const MutexLock lock(session_mutex_);
  return sessions_made_;
}

void ZellConnection::wait_for_session(uint64_t known_sessions, TimePoint deadline) {
  MutexLock lock(session_mutex_);
  session_made_.wait_until(lock, deadline,
                           [&]() ZELL_REQUIRES(session_mutex_) { return sessions_made_ != known_sessions; });
}

void ZellConnection::establish(int port, const std::shared_ptr<ZellSession>& session) {
  ZELL_LOG(console, debug, "Established connection to port: {}", port);
  std::optional<PolicyChange> tracking_mode;
  {
    const MutexLock lock(session_mutex_);
    session_ = session;
    tracking_mode.swap(wanted_tracking_mode_);
  }
  transport_ = std::move(candidates_[port]->transport);
  close_candidates();
  if (!tracking_mode) return;
  try {
    session->SetPolicyFlags(nullptr, tracking_mode->set, tracking_mode->clear);
  } catch (const api_exception&) {
    // The next poll reports that the connection is lost.
  }
}

// --- What applications ask of the connection

std::shared_ptr<ZellSession> ZellConnection::GetSession() const {
  const MutexLock lock(session_mutex_);
  return session_;
}

std::shared_ptr<ZellSession> ZellConnection::RequireSession() const {
  auto session = GetSession();
  if (!session) throw api_exception(eZellResult_NotConnected);
  return session;
}

uint32_t ZellConnection::GetConnectionStatus() const {
  const auto session = GetSession();
  if (!session) return eZellConnectionStatus_NotConnected;
  if (session->IsDisconnected()) return eZellResult_ConnectionLost;
  return session->IsAuthenticated() ? eZellConnectionStatus_Connected : eZellConnectionStatus_HandshakeIncomplete;
}

eZellResult ZellConnection::SetMetadata(const std::string& metadata) {
  JsonValue value;
  JsonValue::Parse(metadata, value);
  const std::string text = value.ToString();
  {
    const MutexLock lock(options_mutex_);
    if (opened_) return eZellResult_Unsupported;
    metadata_ = text;
  }
  ZELL_LOG(zellc, trace, "Connection metadata Input: {}", metadata);
  ZELL_LOG(zellc, debug, "Connection metadata Output: {}", text);
  return eZellResult_Success;
}

ZellVersion ZellConnection::ToVersion(const std::string& text) {
  std::istringstream parts(text);
  const auto next = [&parts] {
    std::string part;
    return std::getline(parts, part, '.') ? std::stoi(part) : 0;
  };
  const int32_t major = next(), minor = next();
  return {major, minor, next()};
}

void ZellConnection::SetServerVersions(const std::string& software, const std::string& protocol) {
  const ZellVersion software_version = ToVersion(software), protocol_version = ToVersion(protocol);
  const MutexLock lock(options_mutex_);
  server_version_ = software_version;
  server_protocol_version_ = protocol_version;
}

eZellResult ZellConnection::GetVersion(uint32_t part, ZellVersion& version) const {
  const MutexLock lock(options_mutex_);
  const auto& known = part == eZellVersionPart_ServerLibrary ? server_version_ : server_protocol_version_;
  if (!known) return eZellResult_NotAuthenticated;
  version = *known;
  return eZellResult_Success;
}

void ZellConnection::remember_policies(uint32_t set, uint32_t clear) {
  const MutexLock lock(options_mutex_);
  saved_policy_flags_ = set & ~clear;
  if (set & eZellPolicyFlag_Images) {
    images_wanted_ = true;
  } else if (clear & eZellPolicyFlag_Images) {
    images_wanted_ = false;
  }
}

void ZellConnection::SetPolicyFlags(const ZellDevice* device, uint32_t set, uint32_t clear) {
  remember_policies(set, clear);
  RequireSession()->SetPolicyFlags(device, set, clear);
}

void ZellConnection::SetTrackingPolicy(const ZellDevice* device, uint32_t set, uint32_t clear) {
  remember_policies(set, clear);
  std::shared_ptr<ZellSession> session;
  {
    const MutexLock lock(session_mutex_);
    session = session_;
    if (!session && !device) {
      wanted_tracking_mode_ = {set, clear};
      return;
    }
  }
  if (!session) throw api_exception(eZellResult_NotConnected);
  session->SetPolicyFlags(device, set, clear);
}

}  // namespace zell
