/*
 * Drives a tracking runner through its messages and setters, with a scripted camera and stubs
 * around it, and checks the reports that it gives to its listener. A test sets hooks on the stubs,
 * starts the runner, posts messages and waits for a text, a frame or a sample in the log before it
 * looks at any state, because the runner works on threads of its own. The log, the camera and the
 * creator outlive a runner, so tests that make several count reports from the beginning or
 * remember how many there were. Hooks that use local variables need the runner to end before those
 * go. The last test needs no runner: it feeds made-up times to the low power logic.
 */
#include "tracking/runner/TrackingRunner.h"

#include <Eigen/LU>
#include <ctime>
#include <future>
#include <thread>

#include "RunnerFixture.h"
#include "foundation/metrics/StatsCounter.h"
#include "tests/CapturedLog.h"
#include "tests/tracking/fiducial/RenderedMarkers.h"
#include "tracking/fiducial/Tracker.h"
#include "tracking/runner/LowPower.h"

using namespace std::chrono_literals;
using namespace zell::tracking_runner;
using testing::Contains;
using testing::ElementsAre;
using testing::EndsWith;
using testing::Not;
using zell::HandTracker;
using zell::TrackingRunner;

namespace {

// The counters belong to one shared instance and may have counted before, so a test compares two
// readings instead of expecting a fixed number.
uint64_t counter(const char* name) {
  return StatsCounter::instance().counter(name);
}

// Gives the frames once, and none after that.
auto play(std::vector<std::shared_ptr<zell::ImageFrame>> frames) {
  // The position lives in the closure, hence `mutable`. After the last frame it returns null at
  // once, without a pause.
  return [frames = std::move(frames), next = size_t{0}]() mutable {
    return next < frames.size() ? frames[next++] : nullptr;
  };
}

}  // namespace

TEST_F(RunnerTest, ReportsItsWayFromStartToEnd) {
  start_tracking();
  // A runner can be started only once, and the refused call doesn't disturb the one that is
  // running.
  EXPECT_THROW(runner_->start(), std::runtime_error);
  EXPECT_TRUE(reports_.wait_for_frames());
  EXPECT_TRUE(runner_->is_tracking());
  post<Type::Stop>();
  // The first "status 1 1" came when the runner began to idle, so the end of tracking is the
  // second.
  ASSERT_TRUE(reports_.wait_for("status 1 1", 2));
  post<Type::Stop>();  // nothing new
  // Waits for the end of the runner, after which nothing can be added to the log and the whole
  // sequence can be compared.
  runner_.reset();
  EXPECT_THAT(reports_.texts(), ElementsAre("status 1 1", "mode 1 Desktop", "mode 1 Desktop", "status 1 2",
                                            "recovered 1", "status 1 1", "status 1 0"));
}

TEST_F(RunnerTest, AVanishedDeviceEndsItsRunner) {
  start_tracking();
  ASSERT_TRUE(reports_.wait_for_frames());
  CapturedLog log;
  // From here on read() returns null and is_open() false. The runner has to take that for the end
  // of the device and not for a pause in its frames.
  device_->close();
  EXPECT_TRUE(reports_.wait_for("status 1 0"));
  runner_.reset();
  const auto messages = log.messages();
  // The reason is logged once, and the end doesn't count as unexpected on top of that.
  EXPECT_EQ(std::count(messages.begin(), messages.end(), "CaptureDevice has been closed"), 1);
  EXPECT_THAT(messages, Not(Contains("tracking loop ended without request")));
}

TEST_F(RunnerTest, NoticesWhenFramesStopAndComeBack) {
  // Stands before `end`, as locals are destroyed in reverse order: the runner is gone before the
  // hook could read a dead variable.
  std::atomic<bool> silent = false;
  const EndsRunner end(*this);
  device_->on_read = [&] {
    // Sleeps before a null, too, or the reading thread would spin while the camera is silent.
    std::this_thread::sleep_for(1ms);
    return silent ? nullptr : ScriptedDevice::MakeFrame();
  };
  const uint64_t dropped = counter("tracking::dropped_frame");
  start_tracking(R"("no_video_device_reboot_timeout": 50)");
  // The first "recovered" belongs to the start, so round 1 waits for one and round 2 for two, and
  // the third follows the loop. Each round adds one failure.
  for (long time = 1; time <= 2; ++time) {
    ASSERT_TRUE(reports_.wait_for("recovered 1", time));
    silent = true;
    ASSERT_TRUE(reports_.wait_for("failure 1", time));
    ASSERT_TRUE(reports_.wait_for("broken 1")) << "reported once in all";
    silent = false;
  }
  ASSERT_TRUE(reports_.wait_for("recovered 1", 3));
  // The silence also shows in the metrics. How often depends on timing, so only growth is checked.
  EXPECT_GT(counter("tracking::dropped_frame"), dropped);
  const auto texts = reports_.texts();
  EXPECT_EQ(std::count(texts.begin(), texts.end(), "broken 1"), 1);
}

TEST_F(RunnerTest, MissesNoFramesWhileItBuildsItsFirstModel) {
  creator_->on_create_evaluator = [](const zell::Model& model) {
    // Longer than the timeout of 500 below. If nobody read frames during the build, the camera
    // would seem to have been silent for too long and be reported as broken.
    std::this_thread::sleep_for(600ms);
    return std::make_unique<StubEvaluator>(model);
  };
  device_->on_read = [reads = 0]() mutable {
    std::this_thread::sleep_for(1ms);
    return reads++ == 0 ? nullptr : ScriptedDevice::MakeFrame();  // cameras need a moment
  };
  start_tracking(R"("no_video_device_reboot_timeout": 500)");
  ASSERT_TRUE(reports_.wait_for_frames());
  EXPECT_THAT(reports_.texts(), Not(Contains("broken 1")));
}

TEST_F(RunnerTest, GivesUpAfterTooManyExceptionsInARow) {
  // The hook throws while the count is above zero: 10 gives ten failures and then success, and 11,
  // set later, gives eleven. Only the eleventh in a row ends the runner.
  std::atomic<int> failures = 10;
  const EndsRunner end(*this);
  creator_->hand_tracker->on_process = [&](const auto& info, const auto&) {
    if (failures-- > 0) throw std::runtime_error("no luck");
    // The hook replaces the stub's own results, so it must make one itself, or no frame would be
    // reported.
    StubHandTracker::Results results(1);
    results[0].frame_id = info.frame_id;
    return results;
  };
  start_tracking();
  ASSERT_TRUE(reports_.wait_for_frames()) << "ten failures leave the camera alive";
  EXPECT_TRUE(reports_.wait_for("loop failed 1", 10));
  // The successful frames in between have ended the first row of failures, so the count starts
  // anew.
  failures = 11;
  EXPECT_TRUE(reports_.wait_for("status 1 0"));
  // Ten from the first row and at least ten from the second.
  EXPECT_TRUE(reports_.wait_for("loop failed 1", 20));
  EXPECT_EQ(runner_->status_message(), "tracker stopped by exception");
}

TEST_F(RunnerTest, GivesFrameSubtractionWhatItNeeds) {
  const auto dark = [] { return ScriptedDevice::MakeFrame(true); };
  const auto lit = [] { return ScriptedDevice::MakeFrame(false); };
  // The five frames are d l d l d, numbered from 0. Single lit frames run under their own numbers,
  // 1 and 3. Sets are counted separately as 0 and 1, and share the dark frame in the middle:
  // frames 0 to 2 and 2 to 4. With both kinds, a lit frame runs by itself first and then again in
  // its set, once the next dark frame has come.
  struct Case {
    HandTracker::FrameSubtractionMode mode;
    std::vector<std::string> runs;  // frame id: the frames, (d)ark or (l)it
  };
  // A run that fails or finds nothing doesn't lose the set for the next.
  for (const auto& [mode, runs] :
       {Case{HandTracker::SingleFrames, {"1:l", "3:l"}}, Case{HandTracker::SubtractionSets, {"0:dld", "1:dld"}},
        Case{HandTracker::EitherOfBoth, {"1:l", "0:dld", "3:l", "1:dld"}}}) {
    SCOPED_TRACE(mode);
    device_->on_read = play({dark(), lit(), dark(), lit(), dark()});
    creator_->hand_tracker->subtraction_mode = mode;
    std::vector<std::string> seen;
    std::promise<void> complete;
    creator_->hand_tracker->on_process = [&](const zell::FrameInfo& info, const HandTracker::Frames& frames) {
      std::string run = std::to_string(info.frame_id) + ":";
      for (const auto& frame : frames) run += frame->is_dark() ? 'd' : 'l';
      seen.push_back(run);
      // Fulfilled exactly at the expected number, since a promise can be set only once. Runs
      // beyond that still go into `seen` and make the comparison fail.
      if (seen.size() == runs.size()) complete.set_value();
      // The first run fails and the later ones find nothing, so each case covers both.
      if (seen.size() == 1) throw std::runtime_error("once");
      return StubHandTracker::Results();
    };
    // Not start_tracking(): the log is shared by the cases, and its wait would be satisfied by the
    // "status 1 2" of an earlier one.
    start_runner();
    post<Type::Start>();
    EXPECT_EQ(complete.get_future().wait_for(20s), std::future_status::ready);
    // Ends the runner before `seen` is read here without a lock, and before the variables of this
    // case go.
    runner_.reset();
    EXPECT_EQ(seen, runs);
  }
}

TEST_F(RunnerTest, SendsTheImagesOfOnePairOfCamerasAtATime) {
  // The second number is how many cameras one image shows, 0 when no images are expected: one or
  // three cameras don't divide into pairs.
  for (const auto& [cameras, rows] : {std::pair<uint8_t, int>{2, 2}, {4, 2}, {1, 0}, {3, 0}}) {
    SCOPED_TRACE(int(cameras));
    device_->cameras = cameras;
    device_->on_read = nullptr;
    // The log still has the images of the earlier cases, so only those from here on belong to this
    // one.
    const size_t before = reports_.images().size();
    start_runner();
    post<Type::Start>();
    ASSERT_TRUE(reports_.wait_for_frames(3));
    runner_.reset();
    const auto images = reports_.images();
    if (rows == 0) {
      EXPECT_EQ(images.size(), before);
      continue;
    }
    ASSERT_GE(images.size(), before + 2);
    for (size_t i = before; i < images.size(); ++i) {
      EXPECT_EQ(images[i].image.rows, rows * ScriptedDevice::kHeight);
      cv::Size whole;
      cv::Point offset;
      images[i].image.locateROI(whole, offset);
      // With four cameras the pairs take turns: an even frame id shows the upper pair at row 0, an
      // odd one the lower pair at row 12. With two cameras the remainder is 0 and so is the
      // offset.
      EXPECT_EQ(offset.y, images[i].info.frame_id % (cameras / 2) * images[i].image.rows);
    }
  }
}

TEST_F(RunnerTest, PassesCameraSettingsOnAndReadsThemBack) {
  // There is a motion sensor, but it has no samples. Settings must get through all the same.
  device_->on_read_imu = [] {
    std::this_thread::sleep_for(1ms);
    return std::nullopt;
  };
  make_runner();
  // Set before the start, when no loop is running yet. The values must be kept, and the later gain
  // must win.
  runner_->setGain(7);
  // The device takes whole numbers, so 12.9 arrives as 12.
  runner_->setGain(12.9);
  runner_->setExposure(5000, true);
  EXPECT_FALSE(runner_->setFPS(-1));
  EXPECT_TRUE(runner_->setFPS(30));
  runner_->start();
  // Nothing is reported when the gain has been read back, so the test has to poll, with a limit in
  // case the value doesn't come.
  const auto deadline = std::chrono::steady_clock::now() + 20s;
  while (runner_->getGain() != 12 && std::chrono::steady_clock::now() < deadline) std::this_thread::sleep_for(1ms);
  EXPECT_EQ(runner_->getGain(), 12);
  EXPECT_EQ(runner_->getExposure(), 5000);
  EXPECT_EQ(runner_->getFPS(), 30);
}

TEST_F(RunnerTest, ReportsEachMotionSampleOnceAndCalibrated) {
  std::atomic<int64_t> time = 0;
  const EndsRunner end(*this);
  device_->on_read_imu = [&]() -> std::optional<zell::ImuSample> {
    std::this_thread::sleep_for(1ms);
    // The device time is half the count, rounded down and stopped at 5: 0, 1, 1, 2, 2 and so on up
    // to 5, which then repeats for good. Out of these the samples 1 to 5 are expected, once each.
    return zell::ImuSample{.system_us = 1, .device_us = std::min<int64_t>(++time / 2, 5), .accel = {1, 2, 3}};
  };
  // The first nine numbers are a matrix that doubles each axis, the last three an offset. An
  // acceleration of (1, 2, 3) becomes (2+10, 4+20, 6+30), which is (12, 24, 36).
  device_->imu_calibration = {.accel = {2, 0, 0, 0, 2, 0, 0, 0, 2, 10, 20, 30}, .gyro = {}};
  start_tracking(R"("no_imu_device_reboot_timeout": 50)");
  ASSERT_TRUE(reports_.wait_for_samples(5));
  // Once the time stays at 5 the sensor still answers, but without anything new, and counts as
  // silent.
  ASSERT_TRUE(reports_.wait_for("broken 1")) << "repeats are no news";
  const auto samples = reports_.samples();
  ASSERT_EQ(samples.size(), 5u);
  for (size_t i = 0; i < 5; ++i) EXPECT_EQ(samples[i].timestamp_2, static_cast<int64_t>(i) + 1);
  EXPECT_EQ(samples[0].accelerometer, (ZellVector{12, 24, 36}));
}

TEST_F(RunnerTest, AFailingDeviceSettingEndsTheRunner) {
  start_runner();
  ASSERT_TRUE(reports_.wait_for("mode 1 Desktop"));
  runner_.reset();
  // The hook isn't atomic, so it is set while there is no runner to call it.
  device_->on_get_gain = [] { throw std::runtime_error("unplugged"); };
  CapturedLog log;
  start_runner();
  // The first "status 1 0" came from the runner that was reset above, the second is from the
  // failure.
  EXPECT_TRUE(reports_.wait_for("status 1 0", 2));
  EXPECT_THAT(log.messages(), Contains("Auxilliary loop ended by exception: unplugged"));
}

TEST_F(RunnerTest, TriesModelsUntilOneWorks) {
  creator_->models = {MakeModel(30), MakeModel(20), MakeModel(10)};
  std::atomic<int> made = 0;
  const EndsRunner end(*this);
  creator_->on_create_evaluator = [&](const zell::Model& model) -> std::unique_ptr<zell::IEvaluator> {
    ++made;
    // A null evaluator means that the model can't be used here, and the runner goes on to the next
    // in the list.
    return model.GetModelId() == 30 ? nullptr : std::make_unique<StubEvaluator>(model);
  };
  start_tracking();
  EXPECT_EQ(running_archive(), "archive-20.zdat");
  // One attempt for 30 and one for 20. Model 10 isn't built, as it isn't needed.
  EXPECT_EQ(made, 2);

  reload(std::vector<std::string>{"model_id:10", "no such hint"});
  ASSERT_TRUE(reports_.wait_for("status 1 3", 1));
  EXPECT_EQ(running_archive(), "archive-10.zdat");
  // Requested hints are kept as they came, active ones are just those that the chosen model
  // fulfils.
  EXPECT_THAT(runner_->getRequestedHints(), ElementsAre("model_id:10", "no such hint"));
  EXPECT_THAT(runner_->getActiveHints(), ElementsAre("model_id:10"));

  reload(std::vector<std::string>{"model_id:10", "no such hint"});  // nothing new
  reload(std::nullopt, true);                                       // the same model again, which need not be built
  // Of the two requests only the forced one gives a report. The count stays at 3 because the
  // evaluator in use is kept.
  ASSERT_TRUE(reports_.wait_for("status 1 3", 2));
  EXPECT_EQ(made, 3);

  runner_->setClassifierThresholds(0.3f, 0.2f);  // needs a new evaluator, the next call doesn't
  ASSERT_TRUE(reports_.wait_for("status 1 3", 3));
  EXPECT_EQ(made, 4);
  runner_->setClassifierThresholds(0.4f, 0.2f);
  // Checked without waiting, so the thresholds must have reached the hand tracker when the call
  // returns.
  EXPECT_EQ(creator_->hand_tracker->acquire_threshold, 0.4f);
}

TEST_F(RunnerTest, AModelThatCannotBeUsedLeavesTheCameraAlive) {
  creator_->models = {MakeModel(20), MakeModel(10)};
  CapturedLog log;
  start_runner();
  // Only takes the request, so it returns true for a name that doesn't exist. The name is looked
  // up later, and the failure goes to the log.
  EXPECT_TRUE(runner_->setModel("missing.zdat"));
  post<Type::Start>();  // finds no model either
  ASSERT_TRUE(settle());
  EXPECT_FALSE(runner_->is_tracking());
  runner_->setModel("archive-10.zdat");
  post<Type::Start>();
  ASSERT_TRUE(settle());
  EXPECT_TRUE(runner_->is_tracking());
  EXPECT_EQ(running_archive(), "archive-10.zdat");

  runner_->setModel("missing.zdat");
  ASSERT_TRUE(settle());
  // Now the model exists but the camera refuses its settings. The runner must return to the model
  // it had and keep tracking.
  device_->takes_attributes = false;
  device_->has_calibration = false;
  runner_->setModel("archive-20.zdat");
  ASSERT_TRUE(settle());
  EXPECT_EQ(running_archive(), "archive-10.zdat");
  EXPECT_NE(runner_->calibration(), nullptr) << "the last one known";
  EXPECT_TRUE(reports_.wait_for_frames());
  device_->takes_attributes = true;
  runner_->setModel("archive-20.zdat");
  ASSERT_TRUE(settle());
  EXPECT_EQ(running_archive(), "archive-20.zdat");
  EXPECT_TRUE(reports_.wait_for_frames());
  const auto messages = log.messages();
  // Once for each setModel() with this name and once for the Start after the first, which tries
  // again because there is no model yet.
  EXPECT_EQ(std::count(messages.begin(), messages.end(),
                       "Exception updating evaluator: Could not find model at: missing.zdat"),
            3);
}

TEST_F(RunnerTest, MessagesWaitForTheNewModelWhileTheOldOneGoesOn) {
  start_tracking();
  std::promise<void> begun, allowed;
  const EndsRunner end(*this);
  creator_->models.push_back(MakeModel(50));
  creator_->on_create_evaluator = [&](const zell::Model& model) {
    // Holds the build here until the test allows it to end. A second build would throw, as the
    // promise is already set.
    begun.set_value();
    allowed.get_future().wait();
    return std::make_unique<StubEvaluator>(model);
  };
  runner_->setModel("archive-50.zdat");
  begun.get_future().wait();
  post<ImagesOnMessage>(false);
  post<Type::Stop>();
  // Ten more frames while the build is held can only come from the old model.
  EXPECT_TRUE(reports_.wait_for_frames(10));
  // The message that turns images off was posted after the change of the model, so it must not
  // take effect before that is done.
  EXPECT_TRUE(runner_->images_on());
  allowed.set_value();
  ASSERT_TRUE(reports_.wait_for("status 1 1", 2));
  const auto texts = reports_.texts();
  // The order of posting is kept: the model (3), the images (6), then the end of tracking (1).
  EXPECT_THAT(std::vector(texts.end() - 3, texts.end()), ElementsAre("status 1 3", "status 1 6", "status 1 1"));
}

TEST_F(RunnerTest, BuildsNoModelThatALaterRequestReplaces) {
  creator_->models = {MakeModel(20), MakeModel(10)};
  start_tracking();
  std::promise<void> allowed;
  std::atomic<int> made = 0;
  const EndsRunner end(*this);
  // A shared future, because the hook may run more than once and get_future() may be called only
  // once.
  creator_->on_create_evaluator = [&, go_on = allowed.get_future().share()](const zell::Model& model) {
    ++made;
    go_on.wait();
    return std::make_unique<StubEvaluator>(model);
  };
  // Even rounds ask for model 10 and odd ones for 20, so each request differs from the one before
  // and can't be dropped as nothing new.
  for (int i = 0; i < 100; ++i) reload(std::vector<std::string>{i % 2 ? "model_id:20" : "model_id:10"});
  // Lies between two requests for a model. The need for an evaluator with thresholds must survive
  // when the later request replaces the earlier ones.
  runner_->setClassifierThresholds(0.3f, 0.2f);
  reload(std::vector<std::string>{"model_id:10"});
  allowed.set_value();
  ASSERT_TRUE(settle());
  EXPECT_LE(made, 2) << "the first, while nothing else was known, and the last";
  EXPECT_EQ(running_archive(), "archive-10.zdat");
  runner_->setClassifierThresholds(0.4f, 0.2f);
  EXPECT_EQ(creator_->hand_tracker->acquire_threshold, 0.4f) << "the thresholds were not forgotten";
}

TEST_F(RunnerTest, AppliesSettingsAndReportsWhatChanged) {
  start_runner();
  post<ImagesOnMessage>(true);  // reported although it is nothing new
  // Equal to the mask that the fixture gave, so it isn't reported. The next one differs and is.
  // The two orientations work the same way.
  post<ImageMaskMessage>(zell::MaskConfig{});
  post<ImageMaskMessage>(zell::MaskConfig{.lower = 0.5f});
  post<CameraOrientationMessage>(zell::CameraOrientation::FixedNormal);
  post<CameraOrientationMessage>(zell::CameraOrientation::FixedInverted);
  post<AutoexposureEnabledMessage>(true);
  post<FramerateMessage>(45);
  // The runner already idles, so this adds no "status 1 1" before the end.
  post<Type::Stop>();
  post<Type::Exit>();
  ASSERT_TRUE(reports_.wait_for("status 1 0"));
  EXPECT_THAT(reports_.texts(), ElementsAre("status 1 1", "mode 1 Desktop", "status 1 6", "status 1 5", "status 1 4",
                                            "status 1 7", "status 1 0"));
  // The getters still work after the loops have ended, as the runner itself exists until the
  // fixture goes.
  EXPECT_EQ(runner_->image_mask().lower, 0.5f);
  EXPECT_EQ(device_->orientation, 2);
  EXPECT_TRUE(runner_->auto_exposure_enabled());
  EXPECT_EQ(device_->fps, 45);
}

TEST_F(RunnerTest, RunsSeveralModelsSideBySide) {
  creator_->models = {MakeModel(20), MakeModel(10)};
  // The first number of an entry is the id under which its results are reported: 7 for model 10
  // and 8 for model 20.
  const std::vector<TrackingRunner::MultiModelEntry> entries{{7, 1, "archive-10.zdat", true},
                                                             {8, 1, "archive-20.zdat", {}}};
  start_runner();
  EXPECT_EQ(ThrownText<std::runtime_error>([&] {
              // A failed attempt must leave the runner in its normal mode, or the next call would
              // find it already in multi-model mode.
              runner_->enableMultiModelMode({{7, 1, "x.zdat", {}}});
            }),
            "Couldn't enable multi-model: Could not find model at: x.zdat");
  runner_->enableMultiModelMode(entries);
  post<Type::Start>();
  ASSERT_TRUE(reports_.wait_for("status 8 2"));
  ASSERT_TRUE(reports_.wait_for_frames(4));
  const auto frames = reports_.frames();
  // Both models see every frame, and their results come in the order of the entries: 7, 8, 7, 8.
  for (size_t i = 0; i < 4; ++i) EXPECT_EQ(frames[i].device_id, i % 2 ? 8 : 7);

  CapturedLog log;
  // Refused in this mode, as is the second request to enter it. Both only leave a line in the log
  // and don't throw.
  post<ImagesOnMessage>(false);
  runner_->enableMultiModelMode(entries);
  runner_->disableMultiModelMode();  // there was no model before, so one must be chosen now
  ASSERT_TRUE(reports_.wait_for("info changed", 2));
  const size_t before = reports_.frames().size();
  ASSERT_TRUE(reports_.wait_for_frames(3));
  EXPECT_GT(reports_.frames().size(), before);
  EXPECT_EQ(reports_.frames().back().device_id, 1);
  // Without a wish the first usable model of the list is taken.
  EXPECT_EQ(running_archive(), "archive-20.zdat");
  const auto messages = log.messages();
  EXPECT_THAT(messages, Contains("Operation unsupported when in multi-model mode"));
  EXPECT_THAT(messages, Contains("Already in multi-model mode"));
}

TEST_F(RunnerTest, KeepsDeviceTransformsAsTheyWereGiven) {
  make_runner();
  zell::Matrix4f transform = zell::Matrix4f::Identity();
  transform.col(3) << 1, 2, 3, 1;
  EXPECT_TRUE(runner_->setDeviceTransform(transform, zell::OriginCamZero));
  EXPECT_EQ(device_->get_device_transform(), transform);
  // The device keeps its transform relative to the first camera, so one for another origin is
  // converted on the way. The test undoes this with the inverse, which rounds, hence the
  // tolerance.
  EXPECT_TRUE(runner_->setDeviceTransform(transform, zell::OriginZellLegacy));
  const zell::Matrix4f to_legacy = *device_->get_calibration()->get_transform_to_origin(zell::OriginZellLegacy);
  EXPECT_THAT(device_->get_device_transform() * to_legacy.inverse(), IsNear(transform, 1e-4));
}

TEST_F(RunnerTest, RecordsWhileItTracks) {
  start_tracking();
  EXPECT_EQ(ThrownText<std::runtime_error>([&] { runner_->stopRecording(); }), "TrackingRunner is not recording");
  runner_->startRecording({.format = "bin", .recording_filename = "a.bin"}, false);
  EXPECT_EQ(ThrownText<std::runtime_error>([&] { runner_->startRecording({.format = "bin"}, false); }),
            "TrackingRunner is already recording");
  ASSERT_TRUE(reports_.wait_for_frames(20));
  const auto start = std::chrono::steady_clock::now();
  const auto recordings = runner_->stopRecording();
  EXPECT_LT(std::chrono::steady_clock::now() - start, 1s);
  ASSERT_EQ(recordings.size(), 1u);
  // The reports and the file needn't be at the same frame when the recording stops, so one frame
  // less than the 20 is allowed.
  EXPECT_GE(recordings[0].frames, 19);
  // A header of 16 bytes, then one byte for each pixel of both cameras: 2 * 8 * 6 = 96 for each
  // frame, so 20 frames make 1936 bytes.
  EXPECT_EQ(std::filesystem::file_size(recordings[0].path),
            16 + recordings[0].frames * 2 * ScriptedDevice::kWidth * ScriptedDevice::kHeight);

  // One that ends by itself gives tracking back. Without tracking, too, no camera is faster than a disk.
  device_->interval = 0ms;
  const auto second_start = std::chrono::steady_clock::now();
  runner_->startRecording({.format = "bin2", .num_frames = 50}, true);
  const uint64_t read = device_->frames_read;
  // No frames are tracked during this recording, so new ones show that it has ended.
  ASSERT_TRUE(reports_.wait_for_frames(3));
  // 50 frames have 49 gaps of at least 5 ms, together 245 ms, although the camera itself delivers
  // without a pause.
  EXPECT_GE(std::chrono::steady_clock::now() - second_start, 49 * 5ms);
  // The count was taken after the start, when a first frame may already have been read.
  EXPECT_GE(device_->frames_read, read + 49);
  EXPECT_FALSE(runner_->isRecording());
  // Left running, so that the fixture ends a runner that is still recording.
  runner_->startRecording({.format = "bin2"}, true);
  EXPECT_TRUE(runner_->isRecording());
}

TEST_F(RunnerTest, FindsMarkersInTheCameraThatIsOnTop) {
  // The runner gets this configuration from the directory of the test, so the file must be there
  // before the start.
  write("hand_tracker_config.json", R"({"fiducial_tracker": {"size": 0.04, "family": "Tag25h9"}})");
  const auto calibration = std::static_pointer_cast<const kr::KbRad4>(device_->get_calibration());
  const cv::Mat marker = RenderMarkers(calibration->cameras()[0], {{7, {0, 0, 0.2}, 0.04}});
  // Twice the height for two cameras. The lower half stays grey, so the marker is found only if
  // the upper image is searched with the calibration of the first camera.
  cv::Mat image(2 * marker.rows, marker.cols, CV_8UC1, cv::Scalar(128));
  marker.copyTo(image.rowRange(0, marker.rows));
  device_->on_read = [image] {
    std::this_thread::sleep_for(5ms);
    // Each frame gets its own pixels. A matrix copied without clone() would share them between all
    // frames.
    return std::make_shared<zell::ImageFrame>(image.clone(), false, 2, std::vector<uint32_t>(2),
                                              std::vector<uint32_t>(2), std::vector<uint32_t>(2));
  };
  start_tracking();
  post<FiducialTrackerStateMessage>(true);
  EXPECT_TRUE(reports_.wait_for("fiducials 1 1"));
  post<FiducialTrackerStateMessage>(false);
  // Without this a detection from before the message could still come in and spoil the count
  // below.
  ASSERT_TRUE(settle());
  const size_t before = reports_.texts().size();
  ASSERT_TRUE(reports_.wait_for_frames(10));
  EXPECT_EQ(reports_.texts().size(), before) << "no more markers";

  // They are reported under the id that the device has now, not the one from when the tracker was made.
  runner_->enableMultiModelMode({{7, 1, "archive-12.zdat", {}}});
  post<FiducialTrackerStateMessage>(true);
  ASSERT_TRUE(reports_.wait_for("fiducials 7 1"));
  runner_->disableMultiModelMode();
  EXPECT_TRUE(reports_.wait_for("fiducials 1 1", 2));
}

TEST_F(RunnerTest, FramesDoNotWaitForAMarkerTracker) {
  write("hand_tracker_config.json", R"({"fiducial_tracker": {"size": 0.04}})");
  using Clock = std::chrono::steady_clock;
  const auto start = Clock::now();
  // Made and destroyed at once, to measure on this machine how long the preparation takes. A fixed
  // limit would depend on the speed of the computer.
  kr::fiducial::Tracker(1, nullptr);  // ends when it has made itself ready
  const auto preparation = Clock::now() - start;

  start_tracking();
  const auto switched = Clock::now();
  // Switches faster than a tracker can be made, with one repeat. settle() returns after all five
  // are done, so waiting for even one preparation would go over the limit.
  for (const bool enabled : {true, false, true, true, false}) post<FiducialTrackerStateMessage>(enabled);
  ASSERT_TRUE(settle());
  EXPECT_LT(Clock::now() - switched, preparation / 2);
}

TEST_F(RunnerTest, RestsAfterTrackingAndRecording) {
  start_tracking();
  runner_->startRecording({.format = "bin", .num_frames = 2}, false);
  // More frames than the two of the recording, so it has ended by itself and tracking goes on.
  ASSERT_TRUE(reports_.wait_for_frames(5));
  EXPECT_FALSE(runner_->isRecording());
  post<Type::Stop>();
  ASSERT_TRUE(reports_.wait_for("status 1 1", 2));
  // Counts processor time of the whole process, not time that passes. Sleeping costs next to
  // nothing, so a loop that polls without rest would show: the limit is 50 ms in one second.
  const std::clock_t start = std::clock();
  std::this_thread::sleep_for(1s);
  EXPECT_LT(std::clock() - start, CLOCKS_PER_SEC / 20);
}

TEST(LowPower, RunsTheModelLessOftenWithoutHands) {
  // Times are passed in, so the test can jump over seconds without waiting.
  const zell::LowPower::Clock::time_point start{};
  zell::LowPower low_power(zell::LowPowerSettings{.exit_with_pose = true}, start);
  low_power.model_ran(start + 9999ms);
  // The limit is 10 seconds without hands, and exactly 10000 ms is still within it. One
  // millisecond later frames are skipped.
  EXPECT_FALSE(low_power.skips_frame(start + 10000ms));
  EXPECT_EQ(low_power.runs_per_frame(), 1);
  EXPECT_TRUE(low_power.skips_frame(start + 10001ms));
  // The model last ran at 9999 ms, so at 10499 ms half a second has passed and it is due again.
  EXPECT_FALSE(low_power.skips_frame(start + 10499ms));
  EXPECT_EQ(low_power.runs_per_frame(), 3);

  kr::TrackingHands hands;
  hands.hand_count = 1;
  low_power.result_came(hands, start + 10600ms);
  EXPECT_EQ(low_power.runs_per_frame(), 3) << "an open hand is not enough";
  // With exit_with_pose a hand has to be closed far enough as well, and 0.8 is enough for that.
  hands.blocks[0].ratio_1 = 0.8f;
  low_power.result_came(hands, start + 10600ms);
  EXPECT_EQ(low_power.runs_per_frame(), 1);
  // The result at 10600 ms began a new span, which ends at 20600 ms, and the end itself still
  // belongs to it.
  EXPECT_FALSE(low_power.skips_frame(start + 20600ms));
}
