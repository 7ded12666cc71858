// What the tracking runner adds to each frame around a hand tracker that does nothing, beside a bare loop that reads
// the same frames. The paced cases also tell the frame rate, of 120 wanted.
#include <benchmark/benchmark.h>

#include <atomic>
#include <memory>
#include <vector>

#include "cameras/capture/fake/CaptureDevice.h"
#include "tests/StubRegistry.h"
#include "tests/cameras/ScriptedVideo.h"
#include "tests/tracking/runner/StubTracking.h"

namespace {

// Measures the time per frame of a TrackingRunner fed by a fake camera and stub tracking, beside
// reading the same camera directly. The runner reports each frame to FrameCounter from another
// thread, and the benchmark waits for one report per iteration, so the counter is atomic. At this
// interval a paced camera gives 1,000,000 / 8333, about 120 frames a second.
constexpr uint64_t kInterval = 8333;  // microseconds

class StereoVideo : public ScriptedVideo {
 public:
  // Ten million intervals are far more than the iterations registered below can use up.
  StereoVideo() : ScriptedVideo(std::vector<uint64_t>(10'000'000, kInterval)) {}
  // Width comes first here, while the cv::Mat below takes its rows first. The height is twice that
  // of the {640, 400} given to MakeModel.
  zell::Size frame_size() const override { return {640, 800}; }
  bool read(cv::Mat& image, bool& illuminated) override {
    ScriptedVideo::read(image, illuminated);
    // Assigning a cv::Mat shares its pixels. The clone gives each frame its own, so that a change
    // made to one frame can't show up in the next.
    image = image_.clone();
    illuminated = true;
    return true;
  }

 private:
  const cv::Mat image_{800, 640, CV_8UC1, cv::Scalar(100)};
};

std::shared_ptr<zell::fake::CaptureDevice> open_camera(bool paced) {
  zell::FakeDeviceDescription description;
  description.fast_playback = !paced;
  auto camera = std::make_shared<zell::fake::CaptureDevice>(1, description, std::make_unique<StereoVideo>());
  camera->open();
  return camera;
}

class FrameCounter : public ReportLog {
 public:
  void onTrackingFrame(uint32_t, const kr::TrackingHands&, const zell::TrackingRunner::PoseContext&, float) override {
    ++frames_;
    // One notification is enough, since only the benchmark's thread waits.
    frames_.notify_one();
  }
  void onImage(uint32_t, const zell::FrameInfo&, const cv::Mat&, const std::shared_ptr<const UndistortionTables>&,
               zell::TrackingRunner&) override {}
  // Takes one report per call, even when the runner is ahead. With 3 frames seen and 5 counted,
  // this call and the next return at once. Otherwise wait blocks only while the counter still has
  // the value just read, so a report arriving in between isn't missed.
  void wait_for_next() {
    const uint64_t seen = std::exchange(seen_, seen_ + 1);
    for (uint64_t frames = frames_; frames <= seen; frames = frames_) frames_.wait(frames);
  }

 private:
  std::atomic<uint64_t> frames_ = 0;
  uint64_t seen_ = 0;
};

void Baseline_BareReadLoop(benchmark::State& state) {
  const auto camera = open_camera(state.range(0));
  for (auto _ : state) benchmark::DoNotOptimize(camera->read());
  state.SetItemsProcessed(state.iterations());
}

void FrameLoop(benchmark::State& state) {
  // The counter, registry and config are declared before the runner that uses them, so they
  // outlive it.
  FrameCounter frames;
  StubRegistry registry;
  zell::Config config("");
  const auto creator = std::make_shared<StubCreator>();
  creator->models = {MakeModel(1, {640, 400})};
  zell::TrackingRunner runner(config, frames, 1, open_camera(state.range(0)), zell::CameraOrientation::FixedNormal, {},
                              registry, creator);
  runner.start();
  runner.postMessage(
      std::make_shared<zell::tracking_runner::ControlMessage<zell::tracking_runner::MessageType::Start>>());
  // The first frame is awaited outside the timing, which keeps the start-up of the runner out of
  // the result.
  frames.wait_for_next();
  for (auto _ : state) frames.wait_for_next();
  state.SetItemsProcessed(state.iterations());
}

void cases(benchmark::internal::Benchmark* benchmark) {
  benchmark->ArgName("paced")->UseRealTime()->Unit(benchmark::kMicrosecond);
}

BENCHMARK(Baseline_BareReadLoop)->Apply(cases)->Arg(0)->Iterations(20'000);
BENCHMARK(FrameLoop)->Apply(cases)->Arg(0)->Iterations(20'000);
// Paced frames take 8333 microseconds each, so 600 of them last about 5 seconds, where the unpaced
// cases can afford 20,000.
BENCHMARK(Baseline_BareReadLoop)->Apply(cases)->Arg(1)->Iterations(600);
BENCHMARK(FrameLoop)->Apply(cases)->Arg(1)->Iterations(600);

}  // namespace
