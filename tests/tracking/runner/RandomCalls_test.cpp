// Whatever order they come in, the calls of several threads must neither lock each other out nor break the runner.
#include <random>
#include <shared_mutex>
#include <thread>

#include "RunnerFixture.h"

using namespace zell::tracking_runner;
using zell::TrackingRunner;

namespace {

using Random = std::minstd_rand;
using Call = std::function<void(TrackingRunner&, Random&)>;

template <typename Message, typename Value>
Call post_one_of(std::vector<Value> values) {
  // The function owns a copy of the values and never changes it, so several threads may call it at
  // once. The list must not be empty, as its size is the divisor.
  return [values](TrackingRunner& runner, Random& random) {
    runner.postMessage(std::make_shared<Message>(values[random() % values.size()]));
  };
}

template <MessageType type>
void post_control(TrackingRunner& runner, Random&) {
  runner.postMessage(std::make_shared<ControlMessage<type>>());
}

void post_reload(TrackingRunner& runner, Random& random) {
  auto message = std::make_shared<ReloadMessage>();
  // Mode and hints are each left unset about half the time, so reloads that change one, both or
  // neither all occur. One in four is forced.
  if (random() % 2) message->tracking_mode = random() % 2 ? zell::TrackingMode::Hmd : zell::TrackingMode::Desktop;
  if (random() % 2) message->hints = {random() % 2 ? "model_id:10" : "ambient"};
  message->force = random() % 4 == 0;
  runner.postMessage(std::move(message));
}

void read_everything(TrackingRunner& runner, Random&) {
  // The results do not matter; the reads are there to run into the changes that other threads make
  // at the same time.
  runner.getActiveHints();
  runner.getModelInfo();
  runner.getHandConfidences();
  runner.calibration();
  runner.image_mask();
  runner.status_message();
  runner.getGain();
  runner.isRecording();
}

const std::vector<Call>& calls() {
  // Initialization of a local static is thread-safe and the list is constant afterwards, so the
  // threads share it without a lock. Start is listed twice and is therefore drawn twice as often
  // as Stop, which keeps the runner busy more of the time.
  static const std::vector<Call> calls{
      post_control<MessageType::Start>,
      post_control<MessageType::Start>,
      post_control<MessageType::Stop>,
      post_reload,
      read_everything,
      post_one_of<CameraOrientationMessage, zell::CameraOrientation>(
          {zell::CameraOrientation::FixedNormal, zell::CameraOrientation::FixedInverted}),
      post_one_of<ImageMaskMessage, zell::MaskConfig>({{}, {.lower = 0.5f}}),
      post_one_of<ImagesOnMessage, bool>({true, false}),
      post_one_of<AutoexposureEnabledMessage, bool>({true, false}),
      post_one_of<ISPEnabledMessage, bool>({true, false}),
      post_one_of<FramerateMessage, double>({30, 90, -1}),
      post_one_of<FiducialTrackerStateMessage, bool>({true, false}),
      post_one_of<ModelEvaluationPausedMessage, bool>({true, false}),
      [](TrackingRunner& runner, Random& random) { runner.setGain(static_cast<double>(random() % 100)); },
      [](TrackingRunner& runner, Random& random) { runner.setFPS(static_cast<double>(random() % 3)); },
      [](TrackingRunner& runner, Random& random) {
        // One draw in three asks for an archive that does not exist.
        runner.setModel(random() % 3 ? "archive-10.zdat" : "missing.zdat");
      },
      [](TrackingRunner& runner, Random&) { runner.setClassifierThresholds(0.5f, 0.4f); },
      [](TrackingRunner& runner, Random&) { runner.setDeviceTransform(zell::Matrix4f::Identity(), 0); },
      [](TrackingRunner& runner, Random&) {
        runner.enableMultiModelMode({{7, 1, "archive-10.zdat", {}}, {8, 1, "archive-20.zdat", {}}});
      },
      [](TrackingRunner& runner, Random&) { runner.disableMultiModelMode(); },
      [](TrackingRunner& runner, Random& random) {
        // Between 1 and 20 frames, so a recording may reach its end by itself or be cut short by a
        // stop, a new start or the end of the runner.
        runner.startRecording({.format = "bin",
                               .recording_filename = "a.bin",
                               .calibration_filepath = "a.json",
                               .num_frames = 1 + random() % 20,
                               .repeat_recording = false},
                              random() % 2);
      },
      [](TrackingRunner& runner, Random&) { runner.stopRecording(); }};
  return calls;
}

}  // namespace

class RandomCalls : public RunnerTest {
 protected:
  RandomCalls() {
    // The runner is started later, by the test, so the configuration and the hooks below are in
    // place by then.
    write("hand_tracker_config.json", R"({"fiducial_tracker": {"size": 0.04, "family": "Tag16h5"}})");
    creator_->models = {MakeModel(20), MakeModel(10)};
    creator_->on_create_evaluator = [](const zell::Model& model) {
      // Makes creating an evaluator slow enough for calls of other threads to arrive in the middle
      // of it.
      std::this_thread::sleep_for(std::chrono::milliseconds(2));
      return std::make_unique<StubEvaluator>(model);
    };
    device_->interval = std::chrono::microseconds(200);
    device_->on_read_imu = [] {
      // Keeps a loop that reads samples from spinning without a pause.
      std::this_thread::sleep_for(std::chrono::microseconds(500));
      return zell::ImuSample{.device_us = std::chrono::steady_clock::now().time_since_epoch().count()};
    };
  }

  void call_at_random(unsigned seed) {
    // Each thread repeats the same draws in every run. How the threads interleave still differs
    // from run to run.
    Random random(seed);
    for (int i = 0; i < 2000; ++i) {
      // With 2000 rounds this happens about eight times per thread. It comes before the shared
      // lock is taken, because `replace_runner` wants the same mutex exclusively and would wait
      // for its own thread forever.
      if (random() % 250 == 0) {
        replace_runner();
        continue;
      }
      // Shared, so that the threads really call the runner at the same time; an exclusive lock
      // would line the calls up and hide what the test looks for.
      const std::shared_lock lock(mutex_);
      try {
        // Exceptions of other types are not caught. They would leave the thread's function and end
        // the whole program.
        calls()[random() % calls().size()](*runner_, random);
      } catch (const std::runtime_error&) {  // it refuses what makes no sense
      }
      if (random() % 8 == 0) std::this_thread::sleep_for(std::chrono::milliseconds(1));
    }
  }

  // The device vanishes, and another one comes.
  void replace_runner() {
    // Waits until no thread is inside a call, since `runner_` is empty for a moment below.
    const std::unique_lock lock(mutex_);
    device_->close();
    runner_.reset();
    device_->open();
    // The hand tracker belongs to the creator and outlives the runner, so a multi-model mode left
    // on by the old runner would carry over to the new one.
    creator_->hand_tracker->exit_multi_model_mode();
    start_runner();
  }

  std::shared_mutex mutex_;  // keeps the runner in place
};

TEST_F(RandomCalls, OfSeveralThreadsNeverLockUp) {
  start_runner();
  std::vector<std::jthread> threads;
  for (unsigned seed = 1; seed <= 4; ++seed) threads.emplace_back([this, seed] { call_at_random(seed); });
  // Destroying a jthread joins it. If the calls lock each other out, the test hangs here instead
  // of failing.
  threads.clear();
  // The random calls may have left evaluation paused or a missing model selected. A fresh runner
  // starts without such settings, and the frames then show that device and creator still work.
  replace_runner();
  post<Type::Start>();
  EXPECT_TRUE(reports_.wait_for_frames(10));
}
