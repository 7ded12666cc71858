// What arrives on a connection, kept for the thread that polls.
#pragma once

#include <deque>
#include <memory>

#include "client/transport/IPCClient.h"
#include "foundation/threads/Mutex.h"
#include "wire/net/Connection.h"

namespace zell::glue {

// The I/O thread queues, the polling thread takes. Sessions share it with the client and may outlive the client.
class IPCEndPointImpl : public IPCEndPoint, public vek::net::MessageObserver {
 public:
  // While more bytes than this are queued, whole images are dropped, the oldest first.
  static constexpr size_t kMaximumQueuedBytes = 64 << 20;

  IPCEndPointImpl(std::weak_ptr<IPCClient> owner, std::shared_ptr<vek::net::Connection> connection)
      : owner_(std::move(owner)), connection_(std::move(connection)) {}

  void observe();         // begins to queue what arrives
  void stop_observing();  // when it returns, nothing more is queued
  void disconnected();    // wakes the thread that waits

  bool send(const void* data, size_t size) override;
  bool close() override;
  bool isDisconnected() const override { return !connection_->isConnected(); }
  MessageHeader waitForMessage(std::chrono::steady_clock::time_point deadline) override;
  void receive(std::vector<uint8_t>& message) override;
  void dropStaleMessages() override;

  void onMessage(const std::shared_ptr<vek::net::Connection>& connection, uint16_t type,
                 const vek::net::DataView& payload) override;

 private:
  struct ReceivedMessage {
    int64_t receive_time;  // steady nanoseconds
    MessageHeader header;
    std::vector<uint8_t> bytes;

    bool is_final_part() const { return header.kind == ReceivedKind::kImagePart && header.final; }
  };

  void drop_images() ZELL_REQUIRES(mutex_);

  const std::weak_ptr<IPCClient> owner_;
  const std::shared_ptr<vek::net::Connection> connection_;
  Mutex mutex_;
  Condition arrived_;
  std::deque<ReceivedMessage> queue_ ZELL_GUARDED_BY(mutex_);  // the oldest first
  size_t queued_bytes_ ZELL_GUARDED_BY(mutex_) = 0;
};

}  // namespace zell::glue
