// Framed connections beside the same bytes over bare asio sockets: round trips of a tracking frame, a stream of camera
// images, and a client next to peers that do not behave.
#include <benchmark/benchmark.h>
#include <unistd.h>

#include <asio/read.hpp>
#include <asio/use_future.hpp>
#include <asio/write.hpp>
#include <filesystem>

#include "foundation/threads/Mutex.h"
#include "wire/net/LocalAsioServer.h"
#include "wire/net/TCPAsioServer.h"

namespace {

using namespace vek::net;

constexpr size_t kTrackingFrame = 5'600;
constexpr size_t kImage = 300'000;
// The total for one iteration, shared out among the connections: 2,000 for a single one, 20 each
// for 100. The number of connections should divide it, since the item count assumes the full
// total.
constexpr int kRoundTrips = 2'000;
constexpr int kImages = 200;

// Tcp and Unix offer the same names, so that the templates below run the same code on either kind
// of socket. The bare server has a port of its own beside the framed one.
struct Tcp {
  using Connection = TCPAsioConnection;
  using Protocol = asio::ip::tcp;
  static auto server(std::shared_ptr<AsioContext> context) {
    auto server = std::make_shared<TCPAsioServer>(std::move(context), endpoint(24681));
    server->acceptor().set_option(asio::ip::tcp::acceptor::reuse_address(true));
    return server;
  }
  static Protocol::endpoint endpoint(uint16_t port) { return {asio::ip::address_v4::loopback(), port}; }
  static Protocol::endpoint address() { return endpoint(24681); }
  static Protocol::endpoint bareAddress() { return endpoint(24682); }
  static void removeBareAddress() {}
  static void prepare(Protocol::socket& socket) { socket.set_option(Protocol::no_delay(true)); }
};

struct Unix {
  using Connection = LocalAsioConnection;
  using Protocol = asio::local::stream_protocol;
  static auto server(std::shared_ptr<AsioContext> context) {
    return std::make_shared<LocalAsioServer>(std::move(context), address(), false);
  }
  static std::string address() {
    return (std::filesystem::temp_directory_path() / ("zell_bench." + std::to_string(getpid()))).string();
  }
  static Protocol::endpoint bareAddress() { return address() + ".bare"; }
  // A socket file outlasts its acceptor, and a bind to an existing path fails; the next Bare needs
  // the path free.
  static void removeBareAddress() { std::filesystem::remove(address() + ".bare"); }
  static void prepare(Protocol::socket&) {}
};

// Counts the turns of one side, for another thread that waits for the last one.
class Countdown {
 public:
  // Must come before the first turn can arrive: next() on a finished countdown goes below zero,
  // and wait() would not see zero.
  void start(int64_t turns) {
    const zell::MutexLock lock(mutex_);
    left_ = turns;
  }
  // For start(3) the calls give true, true, false. Only the last wakes the waiting thread, so
  // counting costs it no wake-ups.
  bool next() {  // false after the last turn
    const zell::MutexLock lock(mutex_);
    if (--left_ == 0) changed_.notify_all();
    return left_ > 0;
  }
  void wait() {
    zell::MutexLock lock(mutex_);
    // The condition is tested before sleeping, so a wait() that comes after the last turn returns
    // at once.
    changed_.wait(lock, [this]() ZELL_REQUIRES(mutex_) { return left_ == 0; });
  }

 private:
  zell::Mutex mutex_;
  zell::Condition changed_;
  int64_t left_ ZELL_GUARDED_BY(mutex_) = 0;
};

// --- vek::net

struct Echo : MessageObserver, ServerListener {
  void onClientConnected(const std::shared_ptr<Server>&, const std::shared_ptr<Connection>& connection) override {
    connection->addMessageObserver(1, this);
    connection->addMessageObserver(2, this);
    connection->setRequestObserver(1, this);
  }
  void onMessage(const std::shared_ptr<Connection>& connection, uint16_t type, const DataView& payload) override {
    if (type == 1) {
      connection->send(1, payload);
    } else {
      images.next();
    }
  }
  Countdown images;
};

struct Player : MessageObserver {
  void onMessage(const std::shared_ptr<Connection>& connection, uint16_t, const DataView& payload) override {
    // The last reply isn't answered, so the connection is quiet when the iteration ends. The
    // benchmark itself sends the first frame, so start(20) gives 20 round trips.
    if (game.next()) connection->send(1, payload);
  }
  Countdown game;
};

template <class Transport>
struct Framed {
  // The listener is added before the server starts, and each player before its client connects, so
  // no connection or frame comes too early to be seen.
  explicit Framed(int64_t connections) {
    server_context->start();
    client_context->start();
    server->addListener(&echo);
    server->start();
    for (int64_t i = 0; i < connections; ++i) {
      clients.push_back(std::make_shared<typename Transport::Connection>(client_context));
      players.push_back(std::make_unique<Player>());
      clients.back()->addMessageObserver(1, players.back().get());
      if (!clients.back()->connectBlocking(Transport::address())) std::abort();
    }
  }
  // Echo and the players are registered as plain pointers, and as members they are destroyed
  // before the server and the clients. So everything is closed here, while they still exist.
  ~Framed() {
    for (const auto& client : clients) client->close();
    server->removeListener(&echo);
    server->stop();
  }
  std::shared_ptr<AsioContext> server_context = std::make_shared<AsioContext>();
  std::shared_ptr<AsioContext> client_context = std::make_shared<AsioContext>();
  decltype(Transport::server(nullptr)) server = Transport::server(server_context);
  Echo echo;
  std::vector<std::shared_ptr<typename Transport::Connection>> clients;
  std::vector<std::unique_ptr<Player>> players;
};

template <class Transport>
void round_trips_framed(benchmark::State& state) {
  Framed<Transport> framed(state.range(0));
  const DataBuffer payload(kTrackingFrame);
  for (auto _ : state) {
    for (size_t i = 0; i < framed.clients.size(); ++i) {
      // The count is set before the first send, because the reply is handled on another thread and
      // may come at once.
      framed.players[i]->game.start(kRoundTrips / state.range(0));
      framed.clients[i]->send(1, payload);
    }
    for (const auto& player : framed.players) player->game.wait();
  }
  state.SetItemsProcessed(state.iterations() * kRoundTrips);
}

template <class Transport>
void images_framed(benchmark::State& state) {
  Framed<Transport> framed(1);
  const DataBuffer image(kImage);
  for (auto _ : state) {
    framed.echo.images.start(kImages);
    for (int i = 0; i < kImages; ++i) framed.clients[0]->sendTimed(2, image, 2000);
    // Waits for the count on the server side, so the time runs until the last image has arrived,
    // not just been sent.
    framed.echo.images.wait();
  }
  state.SetBytesProcessed(state.iterations() * kImages * kImage);
}

// --- Bare asio: the same eight bytes before each payload, each side with one thread

template <class Transport>
struct BareEnd {
  using Socket = typename Transport::Protocol::socket;
  // One buffer for both directions: 8 bytes of header, then the largest payload. So an end must
  // not read and write at once; echo() and play() take turns.
  BareEnd(Socket open, size_t largest) : socket(std::move(open)), bytes(8 + largest) { Transport::prepare(socket); }

  template <class Next>
  void read(Next next) {
    asio::async_read(socket, asio::buffer(bytes.data(), 8), [this, next](std::error_code error, size_t) {
      if (error) return;
      // The header decides the length of the second read: 5,600 puts the payload at bytes 8 to
      // 5,607. It must not exceed the largest given to the constructor.
      const size_t length = FrameHeader::decode(bytes.data()).length;
      asio::async_read(socket, asio::buffer(bytes.data() + 8, length), [next](std::error_code error, size_t) {
        if (!error) next();
      });
    });
  }
  template <class Next>
  void write(size_t length, Next next) {
    const auto header = FrameHeader{.type = 1, .length = static_cast<uint32_t>(length)}.encode();
    std::copy(header.begin(), header.end(), bytes.begin());
    asio::async_write(socket, asio::buffer(bytes.data(), 8 + length), [next](std::error_code error, size_t) {
      if (!error) next();
    });
  }
  // Starts itself again from a completion handler, so the stack doesn't grow, and goes on until an
  // error or the stop of the I/O context.
  void echo() {
    read([this] { write(kTrackingFrame, [this] { echo(); }); });
  }
  void play() {
    write(kTrackingFrame, [this] {
      read([this] {
        if (turns.next()) play();
      });
    });
  }
  void receive() {
    read([this] {
      if (turns.next()) receive();
    });
  }

  Socket socket;
  std::vector<uint8_t> bytes;
  Countdown turns;
};

template <class Transport>
struct Bare {
  // The acceptor already listens, so connect() succeeds before accept() is called. One connection
  // is made at a time, so clients[i] and servers[i] are the two ends of one.
  Bare(int64_t connections, size_t largest) {
    typename Transport::Protocol::acceptor acceptor(server_io, Transport::bareAddress());
    for (int64_t i = 0; i < connections; ++i) {
      typename Transport::Protocol::socket socket(client_io);
      socket.connect(acceptor.local_endpoint());
      clients.push_back(std::make_unique<BareEnd<Transport>>(std::move(socket), largest));
      servers.push_back(std::make_unique<BareEnd<Transport>>(acceptor.accept(), largest));
    }
    Transport::removeBareAddress();
  }
  ~Bare() {
    // The work guards keep run() going, so without these stops the threads, which are joined as
    // the first members to be destroyed, would never end.
    server_io.stop();
    client_io.stop();
  }
  asio::io_context server_io{1}, client_io{1};
  std::vector<std::unique_ptr<BareEnd<Transport>>> clients, servers;
  // The threads start before the constructor's body has given them any work; without the guards
  // run() could return at once.
  asio::executor_work_guard<asio::io_context::executor_type> server_work{server_io.get_executor()};
  asio::executor_work_guard<asio::io_context::executor_type> client_work{client_io.get_executor()};
  std::jthread server_thread{[this] { server_io.run(); }};
  std::jthread client_thread{[this] { client_io.run(); }};
};

template <class Transport>
void round_trips_bare(benchmark::State& state) {
  Bare<Transport> bare(state.range(0), kTrackingFrame);
  // Posted to the I/O thread, so that only this thread uses the socket and buffer from here on.
  // One start serves all iterations.
  for (const auto& server : bare.servers) asio::post(bare.server_io, [&] { server->echo(); });
  for (auto _ : state) {
    for (const auto& client : bare.clients) {
      client->turns.start(kRoundTrips / state.range(0));
      asio::post(bare.client_io, [&client] { client->play(); });
    }
    for (const auto& client : bare.clients) client->turns.wait();
  }
  state.SetItemsProcessed(state.iterations() * kRoundTrips);
}

// The sender writes itself, or hands the image to the I/O thread and waits, as the framed sender does.
template <class Transport, bool handed_over>
void images_bare(benchmark::State& state) {
  Bare<Transport> bare(1, kImage);
  const std::vector<uint8_t> image(kImage);
  const auto header = FrameHeader{.type = 2, .length = kImage}.encode();
  const std::array<asio::const_buffer, 2> frame{asio::buffer(header), asio::buffer(image)};
  for (auto _ : state) {
    bare.servers[0]->turns.start(kImages);
    // receive() stops after the last image, so each iteration starts it again, once the count is
    // set.
    asio::post(bare.server_io, [&] { bare.servers[0]->receive(); });
    for (int i = 0; i < kImages; ++i) {
      if (handed_over) {
        asio::async_write(bare.clients[0]->socket, frame, asio::use_future).wait();
      } else {
        asio::write(bare.clients[0]->socket, frame);
      }
    }
    bare.servers[0]->turns.wait();
  }
  state.SetBytesProcessed(state.iterations() * kImages * kImage);
}

// --- A client that asks every now and then, alone and beside 20 peers that flood the server with requests whose
// replies they never read, and 20 that do read them

void slowest_answer(benchmark::State& state) {
  Framed<Tcp> framed(1);
  std::atomic<bool> done{false};
  std::vector<std::jthread> peers;
  std::string requests;
  // The explicit 12 is needed because the text contains zero bytes, where a plain string would
  // end. The thousand requests make 12,000 bytes.
  for (int i = 0; i < 1000; ++i) requests += std::string("\1\1\0\1\4\0\0\0ping", 12);
  for (int64_t i = 0; i < state.range(0); ++i) {
    peers.emplace_back([&, reads = i % 2 == 0] {
      asio::io_context io;
      Tcp::Protocol::socket socket(io);
      socket.connect(Tcp::address());
      // With blocking calls a peer that reads no replies could hang in a write and not look at
      // done again.
      socket.non_blocking(true);
      std::vector<char> replies(1 << 20);
      std::error_code ignored;
      while (!done) {
        const size_t written = socket.write_some(asio::buffer(requests), ignored);
        const size_t read = reads ? socket.read_some(asio::buffer(replies), ignored) : 0;
        if (written + read == 0) std::this_thread::sleep_for(std::chrono::milliseconds(1));
      }
    });
  }
  double slowest = 0;
  const DataBuffer question(100);
  for (auto _ : state) {
    const auto begin = std::chrono::steady_clock::now();
    framed.clients[0]->request(1, question).wait();
    const std::chrono::duration<double, std::milli> taken = std::chrono::steady_clock::now() - begin;
    slowest = std::max(slowest, taken.count());
  }
  state.counters["slowest_ms"] = slowest;
  done = true;
}

// Real time, because the I/O threads do the work and the benchmark thread mostly sleeps. The
// argument is the number of connections.
BENCHMARK(round_trips_bare<Tcp>)->Arg(1)->Arg(100)->UseRealTime()->Unit(benchmark::kMillisecond);
BENCHMARK(round_trips_framed<Tcp>)->Arg(1)->Arg(100)->UseRealTime()->Unit(benchmark::kMillisecond);
BENCHMARK(round_trips_bare<Unix>)->Arg(1)->Arg(100)->UseRealTime()->Unit(benchmark::kMillisecond);
BENCHMARK(round_trips_framed<Unix>)->Arg(1)->Arg(100)->UseRealTime()->Unit(benchmark::kMillisecond);
BENCHMARK(images_bare<Tcp, false>)->UseRealTime()->Unit(benchmark::kMillisecond);
BENCHMARK(images_bare<Tcp, true>)->UseRealTime()->Unit(benchmark::kMillisecond);
BENCHMARK(images_framed<Tcp>)->UseRealTime()->Unit(benchmark::kMillisecond);
BENCHMARK(images_bare<Unix, false>)->UseRealTime()->Unit(benchmark::kMillisecond);
BENCHMARK(images_bare<Unix, true>)->UseRealTime()->Unit(benchmark::kMillisecond);
BENCHMARK(images_framed<Unix>)->UseRealTime()->Unit(benchmark::kMillisecond);
// The argument is the number of flooding peers: none, or 40, of which those with an even index
// read.
BENCHMARK(slowest_answer)->Arg(0)->Arg(40)->UseRealTime()->Unit(benchmark::kMillisecond);

}  // namespace
