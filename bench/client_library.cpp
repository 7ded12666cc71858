// What an application pays for its connection: the way of a frame and of an image from the server to the poll that
// returns them, next to the same bytes through a bare socket; and waiting for a server that doesn't run, next to the
// bare attempts.
#include <benchmark/benchmark.h>
#include <netinet/in.h>
#include <sys/socket.h>

#include <ctime>
#include <semaphore>
#include <thread>

#include "tests/client/ScriptedServer.h"
#include "wire/conversions/ZellCProtobuf.h"
#include "wire/image_message/ImageMessage.h"
#include "wire/protocol/FrameTypes.h"

namespace {

using namespace zell;

constexpr uint32_t kWidth = 384, kHeight = 384;

std::string two_hand_frame() {
  ZellHand hands[2]{};
  for (uint32_t i = 0; i < 2; ++i) {
    hands[i].id = i;
    hands[i].palm.position = {1, 2, 3};
    for (uint32_t digit = 0; digit < 5; ++digit) hands[i].digits[digit].digit_index = digit;
  }
  const ZellTrackingEvent event{nullptr, 1, 1, 1, 2, hands, 90};
  Message::Message message = ScriptedServer::event(ScriptedServer::Event::Frame);
  message.set_device_serial("S1");
  TrackingEvent_ToPB(*message.mutable_event()->mutable_frame(), event, 90);
  return message.SerializeAsString();
}

ImageMessageParts image() {
  const auto bytes = [](size_t count) {
    const auto buffer = std::make_shared<const vek::net::DataBuffer>(count);
    return vek::net::share(buffer, *buffer);
  };
  const CameraImage camera{kWidth, kHeight, 1, bytes(kWidth * kHeight), bytes(undistortion_table_bytes)};
  return BuildImageMessage({camera, camera}, "S1", 1, std::nullopt);
}

// One thread writes to a socket; another wakes up, reads everything and wakes the first.
void through_a_bare_socket(benchmark::State& state, size_t size) {
  int ends[2];
  if (socketpair(AF_UNIX, SOCK_STREAM, 0, ends) != 0) std::abort();
  std::binary_semaphore arrived(0);
  std::jthread reader([&] {
    // recv waits for the full size, so one release stands for one whole message. After the
    // shutdown below it returns 0, which ends the loop.
    std::vector<char> buffer(size);
    while (recv(ends[1], buffer.data(), size, MSG_WAITALL) > 0) arrived.release();
  });
  const std::vector<char> bytes(size);
  for (auto _ : state) {
    if (send(ends[0], bytes.data(), size, 0) < 0) std::abort();
    arrived.acquire();
  }
  shutdown(ends[0], SHUT_RDWR);
  // The shutdown wakes the reader and the join waits for it, so that neither descriptor is closed
  // while it might still be read.
  reader.join();
  for (const int end : ends) close(end);
  state.SetBytesProcessed(state.iterations() * static_cast<int64_t>(size));
}

// Brings the application to where frames and images can be polled: the device is announced, its
// event received and images asked for. The server is declared first, because the application takes
// its settings from it, and it is destroyed last.
struct Connected {
  Connected() {
    server.add_device("S1");
    ZellOpenConnection(application.connection);
    application.wait_for(eZellEventType_Device);
    ZellSetPolicyFlags(application.connection, eZellPolicyFlag_Images, 0);
  }
  ScriptedServer server;
  Application application{server.settings()};
};

void frame_through_a_bare_socket(benchmark::State& state) {
  through_a_bare_socket(state, two_hand_frame().size());
}

void frame_to_the_poll(benchmark::State& state) {
  Connected connected;
  const std::string frame = two_hand_frame();
  for (auto _ : state) {
    connected.server.send(1, {frame.data(), frame.size()});
    connected.application.wait_for(eZellEventType_Tracking);
  }
  state.SetBytesProcessed(state.iterations() * static_cast<int64_t>(frame.size()));
}

void image_through_a_bare_socket(benchmark::State& state) {
  // Two cameras, each with 384 x 384 = 147,456 bytes of pixels and one table; the headers of the
  // real message are left out.
  through_a_bare_socket(state, 2 * (kWidth * kHeight + undistortion_table_bytes));
}

void image_to_the_poll(benchmark::State& state) {
  Connected connected;
  std::vector<vek::net::SharedFrame> frames;
  for (const auto& part : image()) frames.push_back({ImagePartFrame, part});
  // Only the last part has the type that ends the image. The list is built once and sent again in
  // each iteration.
  frames.back().type = LastImagePartFrame;
  for (auto _ : state) {
    connected.server.send(frames);
    connected.application.wait_for(eZellEventType_Image);
  }
  state.SetBytesProcessed(state.iterations() * 2 * (kWidth * kHeight + undistortion_table_bytes));
}

// The share of one core that the process uses for a second.
template <typename Work>
void measure_a_second(benchmark::State& state, Work work) {
  double percent = 0;
  for (auto _ : state) {
    // clock() counts the processor time of all threads, so the library's own count too. The
    // percentage is right only if work() lasts a second: 0.02 s of processor time then give 2.
    const clock_t begin = clock();
    work();
    percent = 100.0 * static_cast<double>(clock() - begin) / CLOCKS_PER_SEC;
  }
  state.counters["percent_of_a_core"] = percent;
}

void bare_attempts_to_connect(benchmark::State& state) {
  sockaddr_in nobody{};
  nobody.sin_family = AF_INET;
  nobody.sin_port = htons(12345);
  // The loopback address that waiting_for_a_server names in its settings: 0x7F is 127, 0x63 is 99,
  // 0x62 is 98 and 0x61 is 97.
  nobody.sin_addr.s_addr = htonl(0x7F636261);
  measure_a_second(state, [&] {
    // 200 pauses of 5 ms fill the second that measure_a_second counts on, with 2,000 attempts in
    // all. The end of a pause is fixed before its attempts, so their time doesn't stretch it.
    for (int pause = 0; pause < 200; ++pause) {
      const auto next = std::chrono::steady_clock::now() + std::chrono::milliseconds(5);
      for (int port = 0; port < 10; ++port) {
        const int attempt = socket(AF_INET, SOCK_STREAM, 0);
        if (connect(attempt, reinterpret_cast<const sockaddr*>(&nobody), sizeof nobody) == 0) std::abort();
        close(attempt);
      }
      std::this_thread::sleep_until(next);
    }
  });
}

void waiting_for_a_server(benchmark::State& state) {
  Application application(R"({"tracking_server_ip": "127.99.98.97"})");
  ZellOpenConnection(application.connection);
  measure_a_second(state, [&] {
    // Ten polls of up to 100 ms, which make a second as long as no event cuts one short.
    for (int poll = 0; poll < 10; ++poll) ZellPollConnection(application.connection, 100, &application.message);
  });
}

BENCHMARK(frame_through_a_bare_socket)->UseRealTime()->Unit(benchmark::kMicrosecond);
BENCHMARK(frame_to_the_poll)->UseRealTime()->Unit(benchmark::kMicrosecond);
BENCHMARK(image_through_a_bare_socket)->UseRealTime()->Unit(benchmark::kMicrosecond);
BENCHMARK(image_to_the_poll)->UseRealTime()->Unit(benchmark::kMicrosecond);
// Each iteration takes a second, so their number is fixed instead of left to the library.
BENCHMARK(bare_attempts_to_connect)->UseRealTime()->Iterations(3)->Unit(benchmark::kMillisecond);
BENCHMARK(waiting_for_a_server)->UseRealTime()->Iterations(3)->Unit(benchmark::kMillisecond);

}  // namespace
