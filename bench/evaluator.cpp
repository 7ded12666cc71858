// What the evaluator adds around the network's own run, for two camera images of 512 x 512 pixels. Most of it is
// turning the images into the network's input of 2 MiB, which can't take less than copying that much memory.
#include "tracking/evaluator/Evaluator.h"

#include <benchmark/benchmark.h>

#include <chrono>
#include <cstring>

#include "calibration/FlatCalibration.h"
#include "foundation/metrics/StatsCounter.h"
#include "tests/models/HandModel.h"

namespace {

constexpr int32_t side = 512;
constexpr size_t pixels = size_t{side} * side;

test_models::HandModel hand_model() {
  test_models::HandModel model;
  model.width = model.height = side;
  return model;
}

void baseline_memcpy_of_the_tensor(benchmark::State& state) {
  const auto source = zell::make_tensor({1, side, side, 2}, zell::ElementType::Float32);
  const auto target = zell::make_tensor({1, side, side, 2}, zell::ElementType::Float32);
  for (auto _ : state) {
    std::memcpy(target->tensor.data, source->tensor.data, source->tensor.byte_size());
    benchmark::ClobberMemory();
  }
}
BENCHMARK(baseline_memcpy_of_the_tensor)->Unit(benchmark::kMicrosecond);

void image_conversion(benchmark::State& state) {
  const std::vector<uint8_t> stack(2 * pixels, 100);
  const auto target = zell::make_tensor({1, side, side, 2}, zell::ElementType::Float32);
  for (auto _ : state) {
    zell::copy_images({stack.data(), stack.data() + pixels}, pixels, zell::ImageLayout::NHWC, target->tensor);
    benchmark::ClobberMemory();
  }
}
BENCHMARK(image_conversion)->Unit(benchmark::kMicrosecond);

void thresholds_of_a_frame(benchmark::State& state) {
  zell::TensorMap tensors;
  zell::ModelInputEvaluator stage(hand_model().model().GetStages()[0], tensors, {}, std::nullopt);
  for (auto _ : state) stage.InitialiseInitKillThresholds();
}
BENCHMARK(thresholds_of_a_frame)->Unit(benchmark::kMicrosecond);

// Counts the time of getOutput without that of the stage, which the evaluator itself reports.
void get_output_without_the_network(benchmark::State& state) {
  const auto calibration = std::make_shared<zell::FlatCalibration>(std::vector<float>{0}, "flat");
  const auto evaluator = zell::Evaluator::create(calibration, hand_model().model(), {}, false);
  const std::vector<std::shared_ptr<const zell::ImageFrame>> frames = {
      std::make_shared<zell::ImageFrame>(cv::Mat(2 * side, side, CV_8UC1, cv::Scalar(100)))};
  const auto& network = StatsCounter::instance().counter("evaluator::duration::stages::0");
  for (auto _ : state) {
    const auto start = std::chrono::steady_clock::now();
    benchmark::DoNotOptimize(evaluator->getOutput(frames, nullptr));
    const std::chrono::nanoseconds total = std::chrono::steady_clock::now() - start;
    state.SetIterationTime(static_cast<double>(total.count() - static_cast<int64_t>(network.load())) * 1e-9);
  }
}
BENCHMARK(get_output_without_the_network)->Unit(benchmark::kMicrosecond)->UseManualTime();

}  // namespace
