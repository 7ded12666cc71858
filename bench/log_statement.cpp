// What a log statement costs that isn't written. The baseline is the least that a switch can cost: one atomic load.
#include <benchmark/benchmark.h>

#include <atomic>

#include "foundation/log/Logger.h"

static void atomic_switch(benchmark::State& state) {
  static std::atomic<int> level{2};
  for (auto _ : state) {
    if (level.load() <= 1) benchmark::DoNotOptimize(fmt::format("frame {}", state.iterations()));
    benchmark::ClobberMemory();
  }
}
BENCHMARK(atomic_switch);

static void statement_below_its_level(benchmark::State& state) {
  for (auto _ : state) {
    ZELL_LOG(camuvc, debug, "frame {}", state.iterations());
    benchmark::ClobberMemory();
  }
}
BENCHMARK(statement_below_its_level);
