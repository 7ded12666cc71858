// What the hand tracker costs besides the model's run: finding two hands in a frame, and each operation on the images
// of two cameras, 768 x 384 pixels in all.
#include <benchmark/benchmark.h>

#include <cstring>
#include <opencv2/core.hpp>

#include "tests/tracking/hand_tracker/HandScenes.h"
#include "tracking/hand_tracker/HandTrackerImpl.h"

namespace {

// Times HandTrackerImpl::process with a stub in place of the model, and each image operation by
// itself. This first case calls the stub alone, which tells how much of the tracker's time is the
// stub's. The operations run through the apply method of the Images fixture, and the baselines
// before them do comparable work with OpenCV or memcpy on images of the same size.
void baseline_evaluator_that_does_nothing(benchmark::State& state) {
  StubEvaluator evaluator(both_hands());
  for (auto _ : state) benchmark::DoNotOptimize(evaluator.getOutput({}, nullptr));
}
BENCHMARK(baseline_evaluator_that_does_nothing)->Unit(benchmark::kMicrosecond);

void process_two_hands(benchmark::State& state) {
  zell::Config config("");
  // Set before the tracker is constructed from this config.
  config.Set("use_squishy_hands", state.range(0) != 0);
  zell::HandTrackerImpl tracker(
      std::make_shared<StubCamera>(), zell::TrackingMode::Desktop, [](float) {}, config);
  tracker.set_evaluator(std::make_unique<StubEvaluator>(both_hands()));
  const zell::HandTracker::Frames frames = {std::make_shared<zell::ImageFrame>(cv::Mat(768, 384, CV_8UC1))};
  int64_t frame = 0;
  for (auto _ : state) {
    // Number and time rise together, as in a real sequence: 1 with 10,000, then 2 with 20,000.
    ++frame;
    benchmark::DoNotOptimize(tracker.process({frame, 10'000 * frame, false}, frames, nullptr));
  }
}
BENCHMARK(process_two_hands)->ArgName("squishy")->Arg(0)->Arg(1)->Unit(benchmark::kMicrosecond);

class Images : public benchmark::Fixture {
 protected:
  static constexpr int rows = 768, columns = 384;

  // The same operation object and the same frame serve all turns, so whatever either of them keeps
  // carries over from one turn to the next.
  template <typename Operation>
  void apply(benchmark::State& state, Operation& operation) {
    for (auto _ : state) {
      operation.apply(frame_);
      benchmark::ClobberMemory();
    }
  }

  // other_ is initialised after image_ and cloned from it. A plain copy of a cv::Mat would share
  // the pixels, and writing to one image would change both.
  cv::Mat image_{rows, columns, CV_8UC1, cv::Scalar(100)}, other_ = image_.clone();
  zell::ImageFrame frame_{image_.clone()};
};

BENCHMARK_F(Images, baseline_flip)(benchmark::State& state) {
  // The code -1 flips around both axes, which is a turn by 180 degrees.
  for (auto _ : state) cv::flip(image_, other_, -1);
}
BENCHMARK_F(Images, reorient)(benchmark::State& state) {
  zell::Reorient operation;
  apply(state, operation);
}

BENCHMARK_F(Images, baseline_copies_through_a_second_image)(benchmark::State& state) {
  // One byte per pixel, so 768 * 384 / 2 = 147,456 is both the number of pixels and of bytes in
  // the upper 384 rows.
  const size_t half = image_.total() / 2;
  for (auto _ : state) {
    // The upper half is saved first, because the next copy overwrites it. The halves don't
    // overlap, as memcpy demands.
    std::memcpy(other_.data, image_.data, half);
    std::memcpy(image_.data, image_.data + half, half);
    std::memcpy(image_.data + half, other_.data, half);
    benchmark::ClobberMemory();
  }
}
BENCHMARK_F(Images, image_swap)(benchmark::State& state) {
  zell::ImageSwap operation;
  apply(state, operation);
}

BENCHMARK_F(Images, baseline_and_or)(benchmark::State& state) {
  for (auto _ : state) {
    // Both images hold 100 everywhere, so image_ keeps its value and each turn does the same work.
    cv::bitwise_and(image_, other_, image_);
    cv::bitwise_or(image_, other_, image_);
  }
}
BENCHMARK_F(Images, image_mask)(benchmark::State& state) {
  zell::ImageMask operation;
  // Configured once, outside the timing.
  operation.configure({0.1f, 0.1f, 0.1f, 0.1f, 128}, nullptr);
  apply(state, operation);
}

BENCHMARK_F(Images, baseline_absolute_difference)(benchmark::State& state) {
  // The result goes to a third image, so both inputs stay as they are for the next turn.
  for (auto _ : state) cv::absdiff(image_, frame_.image(), other_);
}
BENCHMARK_F(Images, noise_correction)(benchmark::State& state) {
  zell::NoiseCorrection operation;
  apply(state, operation);
}

}  // namespace
