// A connection over a stream socket.
#pragma once

#include <asio/generic/stream_protocol.hpp>

#include "foundation/threads/Mutex.h"
#include "wire/net/AsioContext.h"
#include "wire/net/Connection.h"
#include "wire/net/WriteQueue.h"

namespace vek::net {

// What TCP and Unix-domain connections have in common. Every connect makes a new link: one socket with what is read
// from it and written to it. The completions of a link hold it, and once it has ended they do nothing more; so nothing
// late can touch the link of the next connect.
//
// The I/O thread opens, reads and closes. A sender writes on its own thread what the socket takes at once; what is left
// the I/O thread writes when there is room. So no thread but a sender that asked for it ever waits for a peer.
class AsioConnection : public Connection {
 public:
  ~AsioConnection() override;

  bool isConnected() const override;
  // What was sent on the I/O thread before is still written as far as the socket takes it at once.
  void close() override;
  size_t unsentBytes() const override;
  void handleConnected() override;  // begins to read

 protected:
  using Socket = asio::generic::stream_protocol::socket;
  using Endpoint = asio::generic::stream_protocol::endpoint;

  explicit AsioConnection(std::shared_ptr<AsioContext> context) : context_(std::move(context)) {}
  void takeSocket(Socket open_socket);  // in the constructor only

  bool connectTo(const Endpoint& endpoint);          // true when the connect was started
  bool connectToBlocking(const Endpoint& endpoint);  // true when it succeeded

  virtual void socketConnected(Socket& /*socket*/) {}  // before anybody hears of the connect
  virtual bool tellsDisconnectBeforeConnectFailed() const { return false; }

  bool isEstablished() const;  // the connect has succeeded and the end has not come
  int descriptor();            // of the socket, -1 when there is none

  bool implSend(const FrameHeader& header, const DataView& payload) override;
  bool implSendShared(std::span<const SharedFrame> frames) override;
  bool implSendBlocking(const FrameHeader& header, const DataView& payload) override;
  bool implSendTimed(const FrameHeader& header, const DataView& payload, int64_t timeout_ms) override;
  void post(std::function<void()> task) override;
  bool runOnIoThread(std::function<bool()> task) override;

 private:
  struct Link;
  enum class Delivery { kAll, kOneTurn, kUntilRepliesAreTaken };  // how far frames were handed out
  using LinkPointer = std::shared_ptr<Link>;
  using ConnectOutcome = std::shared_ptr<std::promise<bool>>;

  std::shared_ptr<AsioConnection> self();
  LinkPointer current_link() const;
  void set_link(LinkPointer link);
  bool enqueue(const LinkPointer& link, OutgoingFrame frame);
  void write_added(const LinkPointer& link, bool first);
  std::shared_future<bool> enqueue_awaited(const LinkPointer& link, const FrameHeader& header, const DataView& payload);

  // On the I/O thread.
  LinkPointer open_link();
  bool begin_connect(const Endpoint& endpoint, const ConnectOutcome& outcome);
  bool connect_here(const Endpoint& endpoint);
  bool finish_connect(const LinkPointer& link, const std::error_code& error);
  void establish(const LinkPointer& link);
  void read(const LinkPointer& link);
  void bytes_read(const LinkPointer& link, const std::error_code& error, size_t bytes);
  void deliver_frames(const LinkPointer& link);
  Delivery hand_out_frames(const LinkPointer& link);
  void write(const LinkPointer& link);
  void write_until(const LinkPointer& link, const std::shared_future<bool>& written);
  void end(const LinkPointer& link);
  void disconnect(const LinkPointer& link);

  const std::shared_ptr<AsioContext> context_;
  mutable zell::Mutex link_mutex_;
  LinkPointer link_ ZELL_GUARDED_BY(link_mutex_);  // the latest, also after its end; changed on the I/O thread
};

}  // namespace vek::net
