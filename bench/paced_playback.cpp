// How late a fake camera delivers its frames at 120 a second, beside a bare sleep to the same deadlines.
#include <benchmark/benchmark.h>

#include <algorithm>
#include <chrono>
#include <thread>
#include <vector>

#include "cameras/capture/fake/CaptureDevice.h"
#include "tests/cameras/ScriptedVideo.h"

namespace {

using Clock = std::chrono::steady_clock;
constexpr std::chrono::microseconds kInterval{8333};
constexpr int kFrames = 240;

// Reports how far the intervals between the calls are from the wanted one.
template <typename WaitForNext>
void report_jitter(benchmark::State& state, WaitForNext wait_for_next) {
  std::vector<double> late;  // microseconds
  for (auto _ : state) {
    wait_for_next();
    auto previous = Clock::now();
    for (int frame = 1; frame < kFrames; ++frame) {
      wait_for_next();
      const auto now = Clock::now();
      late.push_back(std::abs(std::chrono::duration<double, std::micro>(now - previous - kInterval).count()));
      previous = now;
    }
  }
  std::sort(late.begin(), late.end());
  state.counters["median_us"] = late[late.size() / 2];
  state.counters["p99_us"] = late[late.size() * 99 / 100];
}

void Baseline_SleepUntil(benchmark::State& state) {
  auto previous = Clock::now();
  report_jitter(state, [&] {
    std::this_thread::sleep_until(previous + kInterval);
    previous = Clock::now();
  });
}

void PacedPlayback(benchmark::State& state) {
  zell::FakeDeviceDescription description;
  description.fast_playback = false;
  zell::fake::CaptureDevice device(1, description,
                                   std::make_unique<ScriptedVideo>(std::vector<uint64_t>(100'000, kInterval.count())));
  device.open();
  report_jitter(state, [&] { device.read(); });
}

BENCHMARK(Baseline_SleepUntil)->Iterations(2)->Unit(benchmark::kMillisecond)->UseRealTime();
BENCHMARK(PacedPlayback)->Iterations(2)->Unit(benchmark::kMillisecond)->UseRealTime();

}  // namespace
