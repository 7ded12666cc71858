// One end of a stream of framed messages.
#pragma once

#include <atomic>
#include <cstdint>
#include <functional>
#include <future>
#include <memory>
#include <span>
#include <string>
#include <unordered_map>

#include "wire/net/BufferPools.h"
#include "wire/net/ConnectStatusListener.h"
#include "wire/net/DataView.h"
#include "wire/net/FrameHeader.h"
#include "wire/net/HandlerExecutor.h"
#include "wire/net/MessageHandlers.h"
#include "wire/net/MessageObserver.h"
#include "wire/net/PendingReplies.h"

namespace vek::net {

// Everything about a connection that does not depend on its transport: who receives which message type, who hears of
// connect and disconnect, and the requests that wait for a reply. Always owned by a std::shared_ptr. An open connection
// keeps itself alive: call close() when done with it.
//
// Any thread may call. Observers, listeners and routes change on the I/O thread, and the caller waits for that; on an
// executor thread of this same connection the change is only queued and the call answers true.
//
// Observers and listeners are not owned. When a removal has returned, they are no longer called and may be destroyed.
// Two cases need care: inside a callback on the I/O thread a listener may remove itself, but must outlive the
// notifications already queued; and an observer served by an executor is safe only after clearExecutor.
class Connection : public std::enable_shared_from_this<Connection> {
 public:
  virtual ~Connection() = default;
  Connection(const Connection&) = delete;
  Connection& operator=(const Connection&) = delete;

  virtual bool isConnected() const = 0;  // also true while a connect is under way
  virtual void close() = 0;

  bool addMessageObserver(uint16_t type, MessageObserver* observer);
  bool removeMessageObserver(uint16_t type, MessageObserver* observer);
  // A request goes to the one request observer of its type; without one it is answered with an empty reply.
  bool setRequestObserver(uint16_t type, MessageObserver* observer);
  bool setRequestObserver(uint16_t type, MessageObserver* observer, uint64_t executor_key);
  bool removeRequestObserver(uint16_t type);
  bool addConnectStatusListener(ConnectStatusListener* listener);
  bool removeConnectStatusListener(ConnectStatusListener* listener);

  // Delivers a message type on the worker thread of that key instead of the I/O thread; types may share a key. Key 0
  // removes the route. A handler must not wait for the I/O thread while its own route is being cleared.
  void setExecutor(uint16_t type, uint64_t key);
  void clearExecutor(uint16_t type);
  void removeAllHandlers(uint16_t type);

  virtual std::string getAddress() const = 0;
  virtual const char* getTransportName() const = 0;

  // All sends answer false when not connected and for a payload above FrameHeader::kMaximumPayload.
  bool send(uint16_t type, const DataView& payload, uint8_t id = 0);  // queues the frame
  // As send, without copying the payloads: they are kept alive until they are written. What is given together is
  // written together.
  bool sendShared(std::span<const SharedFrame> frames);
  // True once the frame is written whole. On the I/O thread it holds up every connection there until the peer reads.
  bool sendBlocking(uint16_t type, const DataView& payload, uint8_t id = 0);
  // As sendBlocking, but closes the connection when the frame is not written in time. Throws on the I/O thread.
  bool sendTimed(uint16_t type, const DataView& payload, int64_t timeout_ms, uint8_t id = 0);

  virtual size_t unsentBytes() const = 0;  // queued, and not yet taken by the peer or the system

  // The reply is empty when the request could not be completed. Never wait for it on the I/O thread.
  std::future<DataBuffer> request(uint16_t type, const DataView& payload);
  DataBuffer requestTimed(uint16_t type, const DataView& payload, uint32_t timeout_ms);
  void cancelRequest(uint8_t id);  // its future then reports a broken promise

  // For the server that accepted this connection, on the I/O thread.
  void setServerListener(ConnectStatusListener* listener) { server_listener_ = listener; }
  virtual void handleConnected();

 protected:
  Connection() = default;

  // The transport's part.
  virtual bool implSend(const FrameHeader& header, const DataView& payload) = 0;
  virtual bool implSendShared(std::span<const SharedFrame> frames) = 0;
  virtual bool implSendBlocking(const FrameHeader& header, const DataView& payload) = 0;
  virtual bool implSendTimed(const FrameHeader& header, const DataView& payload, int64_t timeout_ms) = 0;
  virtual void post(std::function<void()> task) = 0;  // queues it on the I/O thread
  // Runs it on the I/O thread and returns its result; on an executor thread of this connection queues it, for true.
  virtual bool runOnIoThread(std::function<bool()> task) = 0;

  // For the transport, on the I/O thread.
  void dispatchReceived(const DataView& frame);
  void handleConnectFailed();
  void handleDisconnected();
  void failRequests() { replies_.failAll(); }
  // A transport calls this in its destructor: executors use its virtual functions.
  void destroyExecutors() { executors_.clear(); }

  const std::shared_ptr<BufferPools> buffers_ = std::make_shared<BufferPools>();

 private:
  friend class HandlerExecutor;
  void deliver(const DataView& frame);  // on the I/O thread or an executor thread
  void answer(const FrameHeader& request, const DataView& payload);
  HandlerExecutor* executor_of(uint16_t type) const;
  void clear_route(uint16_t type);
  void set_route(uint16_t type, uint64_t key);
  uint8_t start_request(uint16_t type, const DataView& payload, const PendingReplies::Reply& reply);

  MessageHandlers handlers_;
  PendingReplies replies_;
  std::atomic<uint8_t> request_counter_{0};

  // Only the I/O thread uses these.
  ListenerList<ConnectStatusListener> status_listeners_;
  ConnectStatusListener* server_listener_ = nullptr;
  std::unordered_map<uint16_t, uint64_t> executor_routes_;                    // message type to key
  std::unordered_map<uint64_t, std::unique_ptr<HandlerExecutor>> executors_;  // exactly the keys that a route uses
};

}  // namespace vek::net
