/*
 * Works out from byte counts whether a client still reads, and closes the connection of one that
 * doesn't. No timer runs here: the check is made when is_behind or send is called.
 */
#include "server/network_layer/ClientOutbox.h"

#include "foundation/log/Logger.h"

namespace zell {

bool ClientOutbox::is_behind() {
  return check_progress() > kBehind;
}

bool ClientOutbox::send(std::span<const vek::net::SharedFrame> frames) {
  check_progress();
  if (!connection_->sendShared(frames)) return false;
  for (const auto& frame : frames) handed_over_ += vek::net::FrameHeader::kSize + frame.payload.size;
  return true;
}

size_t ClientOutbox::check_progress() {
  const size_t waiting = connection_->unsentBytes();
  // With 1000 bytes handed over and 400 waiting, 600 are taken. If it is still 600 more than two
  // seconds later, the connection is closed. An empty queue counts as progress, so a client with
  // nothing to read is not blamed for it.
  const uint64_t taken = handed_over_ - waiting;
  const auto now = Clock::now();
  if (waiting == 0 || taken != taken_) {
    taken_ = taken;
    last_progress_ = now;
  }
  if (now - last_progress_ > kPatience || waiting > kLargestBacklog) {
    ZELL_LOG(server, warning, "Disconnecting {}, which does not read what it is sent", connection_->getAddress());
    connection_->close();
  }
  return waiting;
}

}  // namespace zell
