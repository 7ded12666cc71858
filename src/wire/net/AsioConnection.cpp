#include "wire/net/AsioConnection.h"

#include <sys/socket.h>

#include <algorithm>
#include <asio/post.hpp>
#include <cerrno>

#include "wire/net/FrameReader.h"

namespace vek::net {

namespace {

using namespace std::chrono_literals;

constexpr size_t kBytesPerRead = 1 << 18;
constexpr size_t kBytesPerWrite = 1 << 18;  // an image is mostly written in one or two calls
constexpr int kFramesPerTurn = 64;          // then the other connections get their turn
constexpr int kWritesPerTurn = 4;
constexpr size_t kMaximumReplyBytes = 1 << 20;  // unread replies; beyond them no more requests are answered
constexpr auto kLongestTimeout = 24h * 365;

bool is_ready(const std::shared_future<bool>& result) {
  return result.wait_for(0s) == std::future_status::ready;
}

}  // namespace

struct AsioConnection::Link {
  Link(Socket open_socket, std::shared_ptr<BufferPools> pools)
      : socket(std::move(open_socket)), incoming(std::move(pools)) {}

  bool has_ended() const { return stage == Stage::kEnded; }
  bool is_established() const { return stage == Stage::kEstablished; }

  enum class Progress { kAllWritten, kMoreToWrite, kFailed };
  // Writes what the socket takes at once, on any thread. It goes around asio, whose sockets belong to one thread.
  Progress write_some() ZELL_EXCLUDES(writing) {
    const zell::MutexLock turn(writing);
    for (int i = 0; i < kWritesPerTurn; ++i) {
      auto& pieces = outgoing.gather(kBytesPerWrite);
      if (pieces.empty()) return Progress::kAllWritten;
      msghdr message{};
      message.msg_iov = pieces.data();
      message.msg_iovlen = pieces.size();
      const ssize_t bytes = sendmsg(descriptor, &message, MSG_NOSIGNAL | MSG_DONTWAIT);
      if (bytes < 0 && errno != EINTR) return errno == EAGAIN ? Progress::kMoreToWrite : Progress::kFailed;
      if (bytes > 0) outgoing.written(bytes);
    }
    return Progress::kMoreToWrite;
  }

  // Whether the peer has to take replies before it may ask for more; write() then goes on with the delivery.
  bool must_hold_requests() {
    // Set before the look at the queue: another thread that writes the last reply either is seen there or sees it.
    holds_requests = true;
    if (outgoing.replyBytes() > kMaximumReplyBytes) return true;
    holds_requests = false;
    return false;
  }

  // Ends all writing unless the frame has been written after all.
  bool give_up(const std::shared_future<bool>& written) ZELL_EXCLUDES(writing) {
    const zell::MutexLock turn(writing);
    if (is_ready(written)) return false;
    outgoing.close();
    return true;
  }

  void end() ZELL_EXCLUDES(writing) {
    stage = Stage::kEnded;
    const zell::MutexLock turn(writing);  // nobody may still write these frames, nor to a descriptor that is reused
    outgoing.close();
    std::error_code ignored;  // the descriptor is gone in any case
    socket.close(ignored);
  }

  // The I/O thread alone uses these.
  Socket socket;
  FrameReader incoming;
  bool delivering = false;      // frames are handed out; what that sends is written together afterwards
  bool waits_for_room = false;  // the socket's buffer is full, a completion will go on writing

  // Any thread reads these.
  enum class Stage { kConnecting, kEstablished, kEnded };
  std::atomic<Stage> stage{Stage::kConnecting};
  std::atomic<bool> holds_requests{false};  // frames wait to be handed out until the peer has taken its replies
  WriteQueue outgoing;                      // open for as long as the connection counts as connected
  zell::Mutex writing;                      // held by whoever writes
  int descriptor = -1;                      // of the socket; set before the link is established
};

void AsioConnection::takeSocket(Socket open_socket) {
  if (!open_socket.is_open()) return;
  const auto link = std::make_shared<Link>(std::move(open_socket), buffers_);
  set_link(link);
  establish(link);
}

void AsioConnection::establish(const LinkPointer& link) {
  socketConnected(link->socket);
  link->descriptor = link->socket.native_handle();
  link->stage = Link::Stage::kEstablished;
}

AsioConnection::~AsioConnection() {
  // Pending reads, writes and connects hold the connection: an open one gets here only when it never began to read.
  const LinkPointer link = current_link();
  if (link && !link->has_ended()) context_->run([&] { disconnect(link); });
  destroyExecutors();
}

std::shared_ptr<AsioConnection> AsioConnection::self() {
  return std::static_pointer_cast<AsioConnection>(shared_from_this());
}

AsioConnection::LinkPointer AsioConnection::current_link() const {
  const zell::MutexLock lock(link_mutex_);
  return link_;
}

void AsioConnection::set_link(LinkPointer link) {
  const zell::MutexLock lock(link_mutex_);
  link_.swap(link);
}

bool AsioConnection::isConnected() const {
  const LinkPointer link = current_link();
  return link && link->outgoing.isOpen();
}

bool AsioConnection::isEstablished() const {
  const LinkPointer link = current_link();
  return link && link->is_established();
}

void AsioConnection::post(std::function<void()> task) {
  asio::post(context_->ioContext(), std::move(task));
}

bool AsioConnection::runOnIoThread(std::function<bool()> task) {
  if (!HandlerExecutor::isThreadOf(this)) return context_->run(std::move(task));
  post([self = self(), task = std::move(task)] { task(); });
  return true;
}

int AsioConnection::descriptor() {
  return context_->run(
      [link = current_link()] { return link && link->socket.is_open() ? link->socket.native_handle() : -1; });
}

// --- Connecting

AsioConnection::LinkPointer AsioConnection::open_link() {
  if (isConnected() || context_->isStopping()) return nullptr;
  if (const LinkPointer given_up = current_link()) disconnect(given_up);
  context_->connectionOpened(weak_from_this());
  const auto link = std::make_shared<Link>(Socket(context_->ioContext()), buffers_);
  set_link(link);
  return link;
}

bool AsioConnection::connectTo(const Endpoint& endpoint) {
  return runOnIoThread([=, this] { return begin_connect(endpoint, nullptr); });
}

bool AsioConnection::connectToBlocking(const Endpoint& endpoint) {
  if (HandlerExecutor::isThreadOf(this)) return false;  // executors run only while connected
  if (context_->isIoThread()) return connect_here(endpoint);
  const auto outcome = std::make_shared<std::promise<bool>>();
  std::future<bool> connected = outcome->get_future();
  if (!context_->run([&] { return begin_connect(endpoint, outcome); })) return false;
  context_->wait(connected);
  return connected.get();
}

bool AsioConnection::begin_connect(const Endpoint& endpoint, const ConnectOutcome& outcome) {
  const auto self = this->self();
  const LinkPointer link = open_link();
  if (!link) return false;
  link->socket.async_connect(endpoint, [self, link, outcome](const std::error_code& error) {
    const bool connected = self->finish_connect(link, error);
    if (outcome) outcome->set_value(connected);
  });
  return true;
}

bool AsioConnection::connect_here(const Endpoint& endpoint) {
  const LinkPointer link = open_link();
  if (!link) return false;
  std::error_code error;
  link->socket.connect(endpoint, error);
  return finish_connect(link, error);
}

bool AsioConnection::finish_connect(const LinkPointer& link, const std::error_code& error) {
  if (link->has_ended()) return false;
  if (error) {
    const bool was_open = link->socket.is_open();
    end(link);
    if (was_open && tellsDisconnectBeforeConnectFailed()) handleDisconnected();
    handleConnectFailed();
    return false;
  }
  establish(link);
  handleConnected();
  write(link);  // frames sent while the connect was under way
  return true;
}

void AsioConnection::handleConnected() {
  context_->connectionOpened(weak_from_this());
  const LinkPointer link = current_link();
  try {
    Connection::handleConnected();
  } catch (...) {
    return disconnect(link);
  }
  read(link);
}

// --- Ending

void AsioConnection::close() {
  const LinkPointer link = current_link();
  if (!link || link->has_ended()) return;
  runOnIoThread([this, link] {
    if (link->is_established()) link->write_some();
    disconnect(link);
    return true;
  });
}

void AsioConnection::end(const LinkPointer& link) {
  link->end();
  failRequests();
  context_->connectionClosed(weak_from_this());
}

void AsioConnection::disconnect(const LinkPointer& link) {
  if (link->has_ended()) return;
  end(link);
  handleDisconnected();
}

// --- Reading: at most one read is under way, and none while frames are handed out

void AsioConnection::read(const LinkPointer& link) {
  try {
    const auto space = link->incoming.space();
    link->socket.async_read_some(
        asio::buffer(space.data(), std::min(space.size(), kBytesPerRead)),
        [self = self(), link](const std::error_code& error, size_t bytes) { self->bytes_read(link, error, bytes); });
  } catch (const std::bad_alloc&) {
    disconnect(link);
  }
}

void AsioConnection::bytes_read(const LinkPointer& link, const std::error_code& error, size_t bytes) {
  if (link->has_ended()) return;
  if (error) return disconnect(link);
  link->incoming.received(bytes);
  deliver_frames(link);
}

void AsioConnection::deliver_frames(const LinkPointer& link) {
  if (link->has_ended()) return;
  Delivery delivery;
  try {
    link->delivering = true;
    delivery = hand_out_frames(link);
    link->delivering = false;
  } catch (...) {
    // An observer threw, or the peer sent what cannot be a frame.
    return disconnect(link);
  }
  write(link);
  if (link->has_ended()) return;
  if (delivery == Delivery::kAll) read(link);
  if (delivery == Delivery::kOneTurn) post([self = self(), link] { self->deliver_frames(link); });
}

AsioConnection::Delivery AsioConnection::hand_out_frames(const LinkPointer& link) {
  for (int frames = 0; frames < kFramesPerTurn && !link->has_ended(); ++frames) {
    if (link->must_hold_requests()) return Delivery::kUntilRepliesAreTaken;
    const auto frame = link->incoming.next();
    if (!frame) return Delivery::kAll;
    dispatchReceived(*frame);
  }
  return Delivery::kOneTurn;
}

// --- Writing

bool AsioConnection::enqueue(const LinkPointer& link, OutgoingFrame frame) {
  const auto added = link->outgoing.push(std::move(frame));
  if (added == WriteQueue::Added::kRefused) return false;
  write_added(link, added == WriteQueue::Added::kFirst);
  return true;
}

void AsioConnection::write_added(const LinkPointer& link, bool first) {
  if (context_->isIoThread()) return write(link);
  // Whoever writes the frames before it writes a later one too.
  if (!first) return;
  // Mostly the socket has room: then nobody needs to be woken.
  const bool done =
      link->is_established() && link->write_some() == Link::Progress::kAllWritten && !link->holds_requests;
  if (!done) post([self = self(), link] { self->write(link); });
}

std::shared_future<bool> AsioConnection::enqueue_awaited(const LinkPointer& link, const FrameHeader& header,
                                                         const DataView& payload) {
  std::promise<bool> outcome;
  std::shared_future<bool> written = outcome.get_future().share();
  const bool queued = enqueue(
      link, {.bytes = buffers_->makeFrameBuffer(header, {}), .borrowed = payload, .outcome = std::move(outcome)});
  return queued ? written : std::shared_future<bool>();
}

bool AsioConnection::implSend(const FrameHeader& header, const DataView& payload) {
  const LinkPointer link = current_link();
  if (!link || link->has_ended()) return false;
  return enqueue(link, {.bytes = buffers_->makeFrameBuffer(header, payload), .reply = header.isReply()});
}

bool AsioConnection::implSendShared(std::span<const SharedFrame> frames) {
  const LinkPointer link = current_link();
  if (!link || link->has_ended()) return false;
  bool first = false;  // the ones before may have been written meanwhile
  for (const auto& [type, payload] : frames) {
    const FrameHeader header{.type = type, .length = static_cast<uint32_t>(payload.size)};
    const auto added = link->outgoing.push(
        {.bytes = buffers_->makeFrameBuffer(header, {}), .borrowed = payload, .owner = payload.bytes});
    if (added == WriteQueue::Added::kRefused) return false;
    first |= added == WriteQueue::Added::kFirst;
  }
  write_added(link, first);
  return true;
}

size_t AsioConnection::unsentBytes() const {
  const LinkPointer link = current_link();
  return link ? link->outgoing.unsentBytes() : 0;
}

bool AsioConnection::implSendBlocking(const FrameHeader& header, const DataView& payload) {
  const LinkPointer link = current_link();
  if (!link) return false;
  const bool on_io_thread = context_->isIoThread();
  if (on_io_thread && !link->is_established()) return false;  // the connect cannot go on before this call returns
  const std::shared_future<bool> written = enqueue_awaited(link, header, payload);
  if (!written.valid()) return false;
  if (on_io_thread) {
    write_until(link, written);
  } else {
    context_->wait(written);
  }
  return written.get();
}

bool AsioConnection::implSendTimed(const FrameHeader& header, const DataView& payload, int64_t timeout_ms) {
  const LinkPointer link = current_link();
  if (!link || link->has_ended()) return false;
  if (context_->isIoThread()) throw std::runtime_error("implSendTimed cannot be called from ASIO thread");
  const auto timeout = std::min<std::chrono::milliseconds>(std::chrono::milliseconds(timeout_ms), kLongestTimeout);
  const auto deadline = std::chrono::steady_clock::now() + std::max(timeout, 0ms);
  const std::shared_future<bool> written = enqueue_awaited(link, header, payload);
  if (!written.valid()) return false;
  // The deadline holds also while the I/O thread is busy; it closes the socket as soon as it can.
  if (!context_->wait(written, deadline) && link->give_up(written)) {
    post([self = self(), link] { self->disconnect(link); });
  }
  return written.get();
}

void AsioConnection::write(const LinkPointer& link) {
  if (!link->is_established() || link->delivering || link->waits_for_room) return;
  const auto progress = link->write_some();
  if (progress == Link::Progress::kFailed) return disconnect(link);
  if (progress == Link::Progress::kMoreToWrite) {
    link->waits_for_room = true;
    link->socket.async_wait(Socket::wait_write, [self = self(), link](const std::error_code&) {
      link->waits_for_room = false;
      self->write(link);
    });
  }
  if (link->holds_requests.exchange(false)) post([self = self(), link] { self->deliver_frames(link); });
}

void AsioConnection::write_until(const LinkPointer& link, const std::shared_future<bool>& written) {
  while (!is_ready(written)) {
    const auto progress = link->write_some();
    if (progress == Link::Progress::kFailed) {
      disconnect(link);
    } else if (progress == Link::Progress::kMoreToWrite) {
      std::error_code ignored;  // the next write meets it again
      link->socket.wait(Socket::wait_write, ignored);
    }
  }
}

}  // namespace vek::net
