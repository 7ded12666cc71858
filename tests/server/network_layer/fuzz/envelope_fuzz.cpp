// Feeds one client's connection with what a peer could send. Every answer must be a whole message.
#include <cstdlib>

#include "server/network_layer/ClientConnection.h"
#include "tests/server/ClientLayerStub.h"
#include "wire/protocol/FrameTypes.h"

namespace {

using namespace vek::net;

// Stands in for a socket and runs tasks at once on the calling thread, so none is left over for
// the next input. Shared frames count as sent once they are checked; the other ways of sending
// report failure.
class CheckingConnection : public Connection {
 public:
  bool isConnected() const override { return true; }
  void close() override {}
  size_t unsentBytes() const override { return 0; }
  std::string getAddress() const override { return "fuzzer"; }
  const char* getTransportName() const override { return "fuzzer"; }

 protected:
  bool implSend(const FrameHeader&, const DataView&) override { return false; }
  bool implSendShared(std::span<const SharedFrame> frames) override {
    zell::Message::Message message;
    // Only the first frame of a batch is parsed. An abort is what makes the fuzzer record the
    // input as a crash.
    const SharedData& payload = frames.front().payload;
    if (!message.ParseFromArray(payload.bytes.get(), static_cast<int>(payload.size))) std::abort();
    return true;
  }
  bool implSendBlocking(const FrameHeader&, const DataView&) override { return false; }
  bool implSendTimed(const FrameHeader&, const DataView&, int64_t) override { return false; }
  void post(std::function<void()> task) override { task(); }
  bool runOnIoThread(std::function<bool()> task) override { return task(); }
};

}  // namespace

// Called once, before any input. The level is set here because it has to be in place before the
// first message is logged.
extern "C" int LLVMFuzzerInitialize(int*, char***) {
  return setenv("LIBVESK_LOG_LEVEL", "off", 1);
}

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  // The layer and the queue are kept over all inputs, while the connection and its client are new
  // for each. The queue therefore has to be emptied before returning, or the next client would be
  // asked to handle messages it never got.
  static zell::ClientLayerStub layer;
  static zell::NetworkQueue queue("network_queue");
  const auto connection = std::make_shared<CheckingConnection>();
  zell::ClientConnection client(1, connection, queue, layer);
  // The input is the payload of one whole envelope frame, so the decoding of frame headers plays
  // no part.
  client.onMessage(connection, zell::EnvelopeFrame, {data, size});
  while (queue.pop({})) client.handleNextMessage();
  return 0;
}
