/*
 * Sends frames through the transport's implSend functions and brings received ones to whoever
 * waits for them. dispatchReceived completes a pending request with a reply, queues a frame for
 * the executor its type is routed to, or calls deliver at once; an executor calls deliver later on
 * its own thread. Changes to observers, listeners and routes run as tasks on the I/O thread. The
 * promise of a request sits in replies_ until a reply, a timeout, a cancel, a failed send or a
 * disconnect takes it out.
 */
#include "wire/net/Connection.h"

#include <algorithm>
#include <chrono>
#include <utility>

namespace vek::net {

namespace {

bool fits(const DataView& payload) {
  return payload.size <= FrameHeader::kMaximumPayload;
}

FrameHeader header_for(uint16_t type, uint8_t id, const DataView& payload) {
  return {.type = type, .id = id, .length = static_cast<uint32_t>(payload.size)};
}

}  // namespace

// --- Handlers and listeners

bool Connection::addMessageObserver(uint16_t type, MessageObserver* observer) {
  return runOnIoThread([=, this] { return handlers_.addObserver(type, observer); });
}

bool Connection::removeMessageObserver(uint16_t type, MessageObserver* observer) {
  return runOnIoThread([=, this] { return handlers_.removeObserver(type, observer); });
}

bool Connection::setRequestObserver(uint16_t type, MessageObserver* observer) {
  return runOnIoThread([=, this] {
    handlers_.setRequestObserver(type, observer);
    return true;
  });
}

bool Connection::setRequestObserver(uint16_t type, MessageObserver* observer, uint64_t executor_key) {
  // The route changes first, or a request arriving between the two tasks would run the new
  // observer under the old route.
  setExecutor(type, executor_key);
  return setRequestObserver(type, observer);
}

bool Connection::removeRequestObserver(uint16_t type) {
  return runOnIoThread([=, this] { return handlers_.removeRequestObserver(type); });
}

bool Connection::addConnectStatusListener(ConnectStatusListener* listener) {
  return runOnIoThread([=, this] { return status_listeners_.add(listener); });
}

bool Connection::removeConnectStatusListener(ConnectStatusListener* listener) {
  const bool removed = runOnIoThread([=, this] { return status_listeners_.remove(listener); });
  // Notifications queued before the removal still reach the listener: let them pass before it may be destroyed.
  runOnIoThread([] { return true; });
  return removed;
}

// --- Executors

void Connection::setExecutor(uint16_t type, uint64_t key) {
  runOnIoThread([=, this] {
    // Clearing first also applies when the key stays the same: if no other type shares it, the
    // executor is destroyed with its queued frames and a new one is made.
    clear_route(type);
    if (key != 0) set_route(type, key);
    return true;
  });
}

void Connection::clearExecutor(uint16_t type) {
  setExecutor(type, 0);
}

void Connection::removeAllHandlers(uint16_t type) {
  runOnIoThread([=, this] {
    handlers_.removeRequestObserver(type);
    handlers_.removeObservers(type);
    clear_route(type);
    return true;
  });
}

void Connection::set_route(uint16_t type, uint64_t key) {
  auto& executor = executors_[key];
  if (!executor) executor = std::make_unique<HandlerExecutor>(*this);
  executor_routes_[type] = key;
  if (isConnected()) executor->start();
}

void Connection::clear_route(uint16_t type) {
  const auto route = executor_routes_.find(type);
  if (route == executor_routes_.end()) return;
  const uint64_t key = route->second;
  executor_routes_.erase(route);
  const bool still_used = std::ranges::any_of(executor_routes_, [=](const auto& other) { return other.second == key; });
  // Destroying the executor joins its thread, so this waits for the frame being delivered and
  // drops the queued ones.
  if (!still_used) executors_.erase(key);
}

HandlerExecutor* Connection::executor_of(uint16_t type) const {
  const auto route = executor_routes_.find(type);
  return route != executor_routes_.end() ? executors_.at(route->second).get() : nullptr;
}

// --- Receiving

void Connection::dispatchReceived(const DataView& frame) {
  const FrameHeader header = FrameHeader::decode(frame.data);
  if (header.version != FrameHeader::kVersion) return;
  if (header.isReply()) {
    // Id 0x85 answers request 5. A reply whose slot is empty, as after a timeout, is dropped.
    const auto reply = replies_.take(header.id & ~FrameHeader::kReplyBit);
    if (reply) reply->set_value(DataBuffer(frame.data + FrameHeader::kSize, frame.data + frame.size));
  } else if (HandlerExecutor* executor = executor_of(header.type)) {
    // The view ends with this call, so the executor gets a buffer with header and payload, which
    // deliver decodes again.
    executor->push(
        buffers_->makeFrameBuffer(header, {frame.data + FrameHeader::kSize, frame.size - FrameHeader::kSize}));
  } else {
    deliver(frame);
  }
}

void Connection::deliver(const DataView& frame) {
  const FrameHeader header = FrameHeader::decode(frame.data);
  DataView payload;
  if (header.length > 0) payload = {frame.data + FrameHeader::kSize, header.length};
  if (header.isRequest()) return answer(header, payload);
  for (MessageObserver* observer : handlers_.observers(header.type)) {
    // An observer called before may have removed this one.
    if (handlers_.isObserver(header.type, observer)) observer->onMessage(shared_from_this(), header.type, payload);
  }
}

void Connection::answer(const FrameHeader& request, const DataView& payload) {
  DataBuffer reply;
  if (MessageObserver* observer = handlers_.requestObserver(request.type)) {
    observer->onRequest(shared_from_this(), request.type, payload, reply);
  }
  // A reply too long to send becomes an empty one, so that the peer's request can still complete.
  if (!fits(reply)) reply.clear();
  implSend(header_for(FrameHeader::kReplyType, request.id | FrameHeader::kReplyBit, reply), reply);
}

// --- Sending

bool Connection::send(uint16_t type, const DataView& payload, uint8_t id) {
  return fits(payload) && implSend(header_for(type, id, payload), payload);
}

bool Connection::sendShared(std::span<const SharedFrame> frames) {
  // One payload that is too long keeps the whole group from being sent.
  return std::ranges::all_of(frames, fits, &SharedFrame::payload) && implSendShared(frames);
}

bool Connection::sendBlocking(uint16_t type, const DataView& payload, uint8_t id) {
  return fits(payload) && implSendBlocking(header_for(type, id, payload), payload);
}

bool Connection::sendTimed(uint16_t type, const DataView& payload, int64_t timeout_ms, uint8_t id) {
  return fits(payload) && implSendTimed(header_for(type, id, payload), payload, timeout_ms);
}

// --- Requests

std::future<DataBuffer> Connection::request(uint16_t type, const DataView& payload) {
  const auto reply = std::make_shared<std::promise<DataBuffer>>();
  std::future<DataBuffer> result = reply->get_future();
  start_request(type, payload, reply);
  return result;
}

DataBuffer Connection::requestTimed(uint16_t type, const DataView& payload, uint32_t timeout_ms) {
  const auto deadline = std::chrono::steady_clock::now() + std::chrono::milliseconds(timeout_ms);
  const auto reply = std::make_shared<std::promise<DataBuffer>>();
  std::future<DataBuffer> result = reply->get_future();
  const uint8_t id = start_request(type, payload, reply);
  if (result.wait_until(deadline) == std::future_status::ready) return result.get();
  // Compares the promise as well as the id: the reply may have come just now and the id gone to a
  // newer request.
  replies_.remove(id, reply);
  return {};
}

uint8_t Connection::start_request(uint16_t type, const DataView& payload, const PendingReplies::Reply& reply) {
  // The counter wraps at 256 and the mask drops its top bit: 127 gives 127, 128 gives 0 and is
  // skipped, 129 gives 1. Ids thus run from 1 to 127, leaving 0 to plain messages.
  uint8_t id = 0;
  while (id == 0) id = request_counter_++ & ~FrameHeader::kReplyBit;
  // A request whose id is still taken is not sent: its reply would complete the earlier one.
  if (!isConnected() || !replies_.add(id, reply)) {
    reply->set_value({});
  } else if (!send(type, payload, id) && replies_.remove(id, reply)) {
    // Reached only if the promise was still in its slot. A disconnect may have completed it
    // already, and a second set_value would throw.
    reply->set_value({});
  }
  return id;
}

void Connection::cancelRequest(uint8_t id) {
  // Dropping the promise breaks the future from request(); requestTimed holds its own reference
  // and waits until its deadline.
  replies_.take(id & ~FrameHeader::kReplyBit);
}

// --- Connect and disconnect

void Connection::handleConnected() {
  for (auto& [key, executor] : executors_) executor->start();
  // The list is copied, so a later removal does not change who hears this event, and self keeps
  // the connection alive until then.
  post([self = shared_from_this(), listeners = status_listeners_.all()] {
    tellAll(listeners, [&](ConnectStatusListener& listener) { listener.onConnected(self); });
  });
}

void Connection::handleConnectFailed() {
  post([self = shared_from_this(), listeners = status_listeners_.all()] {
    tellAll(listeners, [&](ConnectStatusListener& listener) { listener.onConnectFailed(self); });
  });
}

void Connection::handleDisconnected() {
  failRequests();  // also releases executor threads that wait for a reply
  for (auto& [key, executor] : executors_) executor->stop();
  // The pointer is cleared before the call, so a second disconnect does not reach the server again
  // unless it sets its listener anew.
  if (server_listener_) std::exchange(server_listener_, nullptr)->onDisconnected(weak_from_this());
  post([self = weak_from_this(), listeners = status_listeners_.all()] {
    tellAll(listeners, [&](ConnectStatusListener& listener) { listener.onDisconnected(self); });
  });
}

}  // namespace vek::net
