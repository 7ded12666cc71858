// An application's connection, which outlives the sessions with the server.
#pragma once

#include <chrono>
#include <map>
#include <memory>
#include <optional>
#include <string>

#include "client/images/ApplicationAllocator.h"
#include "client/session/ZellSession.h"
#include "client/transport/IPCClient.h"
#include "client/transport/ServerAddress.h"
#include "foundation/threads/Mutex.h"
#include "wire/net/AsioContext.h"

namespace zell {

// Finds the server and comes back to it when it is lost. While connecting there is a candidate for each place where the
// server may listen; the first whose session is authenticated becomes the connection, and the others are closed.
//
// Made with std::make_shared. The polling thread does everything but what is said to run elsewhere; application threads
// work through the current session. Transports are closed without holding the lock of a candidate, since that waits for
// the I/O thread, which may want it.
class ZellConnection : public std::enable_shared_from_this<ZellConnection> {
 public:
  ZellConnection(const JsonValue& server_settings, uint32_t flags, uint32_t coordinate_origin);
  ~ZellConnection();

  void OpenConnection() ZELL_EXCLUDES(poll_mutex_);
  void CloseConnection() ZELL_EXCLUDES(poll_mutex_);  // waits for a running poll
  // Fills the message when there is an event. Throws eZellResult_ConcurrentPoll and eZellResult_NotConnected.
  bool Poll(uint32_t timeout_ms, ZellConnectionMessage& message) ZELL_EXCLUDES(poll_mutex_);

  std::shared_ptr<ZellSession> GetSession() const;      // empty while there is none
  std::shared_ptr<ZellSession> RequireSession() const;  // throws eZellResult_NotConnected instead

  bool IsMultiDeviceAware() const { return flags_ & eZellConnectionFlag_MultiDeviceAware; }
  uint32_t coordinate_origin() const { return coordinate_origin_; }
  ApplicationAllocator& allocator() { return allocator_; }

  uint32_t GetConnectionStatus() const;
  eZellResult GetVersion(uint32_t part, ZellVersion& version) const;  // of the server, by eZellVersionPart
  void SetServerVersions(const std::string& software, const std::string& protocol);
  // Reads up to three numbers with dots between them; missing ones are 0. Throws std::logic_error for what is no
  // number.
  static ZellVersion ToVersion(const std::string& text);
  eZellResult SetMetadata(const std::string& metadata);

  // Remembers the wish for images for all later sessions and passes everything on to the present one.
  void SetPolicyFlags(const ZellDevice* device, uint32_t set, uint32_t clear);
  // The same for a tracking mode, but a wish for no particular device waits for the first session.
  void SetTrackingPolicy(const ZellDevice* device, uint32_t set, uint32_t clear);

 private:
  using TimePoint = ZellSession::TimePoint;
  static constexpr int kLocalSocket = -1;  // instead of a port

  struct Candidate {
    std::shared_ptr<glue::IPCClient> transport;  // polling thread only, as the next
    TimePoint next_attempt;                      // a server that has refused the client is left alone for a while
    Mutex mutex;
    std::shared_ptr<ZellSession> session ZELL_GUARDED_BY(mutex);  // made on the I/O thread
  };
  struct PolicyChange {
    uint32_t set;
    uint32_t clear;
  };

  void open() ZELL_REQUIRES(poll_mutex_);
  void add_net_clients() ZELL_REQUIRES(poll_mutex_);
  void add_candidate(int port, std::shared_ptr<glue::IPCClient> transport) ZELL_REQUIRES(poll_mutex_);
  void close_candidates() ZELL_REQUIRES(poll_mutex_);

  bool poll_session(const std::shared_ptr<ZellSession>& session, TimePoint deadline, ZellConnectionMessage& message)
      ZELL_REQUIRES(poll_mutex_);
  bool poll_candidates(TimePoint start, std::chrono::milliseconds timeout, ZellConnectionMessage& message)
      ZELL_REQUIRES(poll_mutex_);
  std::shared_ptr<ZellSession> poll_candidate(int port, TimePoint deadline) ZELL_REQUIRES(poll_mutex_);
  void try_connect(int port, const Candidate& candidate) ZELL_REQUIRES(poll_mutex_);
  uint64_t count_sessions() const ZELL_EXCLUDES(session_mutex_);
  void wait_for_session(uint64_t known_sessions, TimePoint deadline) ZELL_EXCLUDES(session_mutex_);
  void establish(int port, const std::shared_ptr<ZellSession>& session) ZELL_REQUIRES(poll_mutex_);
  // On the candidate's I/O thread.
  void begin_session(Candidate& candidate, std::shared_ptr<glue::IPCEndPoint> endpoint);
  void remember_policies(uint32_t set, uint32_t clear);

  const uint32_t flags_;
  const uint32_t coordinate_origin_;
  ApplicationAllocator allocator_;

  Mutex poll_mutex_;  // taken before all others
  ServerAddress server_ ZELL_GUARDED_BY(poll_mutex_);
  std::shared_ptr<vek::net::AsioContext> io_ ZELL_GUARDED_BY(poll_mutex_);  // from the opening to the end
  // Callbacks hold their candidate weakly: it may be replaced while they run.
  std::map<int, std::shared_ptr<Candidate>> candidates_ ZELL_GUARDED_BY(poll_mutex_);
  std::shared_ptr<glue::IPCClient> transport_ ZELL_GUARDED_BY(poll_mutex_);     // of the current session
  std::shared_ptr<ZellSession> refused_session_ ZELL_GUARDED_BY(poll_mutex_);   // its event is still to be polled
  std::shared_ptr<ZellSession> previous_session_ ZELL_GUARDED_BY(poll_mutex_);  // holds the payload of its last event

  mutable Mutex session_mutex_;
  std::shared_ptr<ZellSession> session_ ZELL_GUARDED_BY(session_mutex_);
  uint64_t sessions_made_ ZELL_GUARDED_BY(session_mutex_) = 0;  // of all candidates
  Condition session_made_;
  std::optional<PolicyChange> wanted_tracking_mode_ ZELL_GUARDED_BY(session_mutex_);  // for the first session

  mutable Mutex options_mutex_;
  uint32_t saved_policy_flags_ ZELL_GUARDED_BY(options_mutex_) = 0;
  bool images_wanted_ ZELL_GUARDED_BY(options_mutex_) = false;
  bool opened_ ZELL_GUARDED_BY(options_mutex_) = false;  // once and for all
  std::string metadata_ ZELL_GUARDED_BY(options_mutex_);
  std::optional<ZellVersion> server_version_ ZELL_GUARDED_BY(options_mutex_);
  std::optional<ZellVersion> server_protocol_version_ ZELL_GUARDED_BY(options_mutex_);
};

}  // namespace zell

// What the application's handle points to.
struct ZellConnectionBox {
  const std::shared_ptr<zell::ZellConnection> connection;
};
