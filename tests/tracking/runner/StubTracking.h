// Stands in for everything that a tracking runner works with, except its camera.
#pragma once

#include <fmt/format.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <condition_variable>
#include <functional>
#include <memory>
#include <mutex>
#include <stdexcept>
#include <string>
#include <vector>

#include "data/FrameInfo.h"
#include "tracking/hand_tracker/HandTracker.h"
#include "tracking/runner/Listener.h"
#include "tracking/runner/Messages.h"
#include "tracking/runner/ResourceCreator.h"

// The id also makes the archive name, so 12 becomes "archive-12.zdat", the name by which tests ask
// for a model. The default resolution is that of one camera of ScriptedDevice.
inline zell::Model MakeModel(int32_t id, zell::Model::Resolution resolution = {8, 6}) {
  return {fmt::format("archive-{}.zdat", id), id, "hands", 2, resolution, "kbrad4", false, false, std::nullopt};
}

// Only carries its model, from which the runner can tell what is in use. StubHandTracker counts
// evaluators and doesn't call them, so a call of getOutput() means that a test left the stubs.
class StubEvaluator : public zell::IEvaluator {
 public:
  explicit StubEvaluator(zell::Model model) : model_(std::move(model)) {}

  zell::EvaluatorOutput getOutput(const std::vector<std::shared_ptr<const zell::ImageFrame>>&,
                                  const std::shared_ptr<const zell::Calibration>&) override {
    throw std::logic_error("the stub of the hand tracker runs no evaluator");
  }
  void setCameraCalibration(const std::shared_ptr<const zell::Calibration>&) override {}
  void setInitThreshold(float) override {}
  void setKillThreshold(float) override {}
  float getInitThreshold() const override { return 0; }
  float getKillThreshold() const override { return 0; }
  zell::Model getModel() const override { return model_; }
  bool usesFrameSubtraction() const override { return false; }

 private:
  const zell::Model model_;
};

// Finds one empty result for each evaluator in every frame, unless the test says otherwise.
class StubHandTracker : public zell::HandTracker {
 public:
  using Results = std::vector<kr::TrackingHands>;

  std::function<Results(const zell::FrameInfo&, const Frames&)> on_process;  // set before the runner starts
  std::atomic<FrameSubtractionMode> subtraction_mode = SingleFrames;
  // Count calls, also those that set a null evaluator or the same mask again.
  std::atomic<int> evaluators_set = 0, masks_set = 0;
  std::atomic<float> acquire_threshold = 0;

  Results process(const zell::FrameInfo& info, const Frames& frames,
                  const std::shared_ptr<const zell::Calibration>&) override {
    // Called before the lock is taken, so the hook may block or throw without holding up the other
    // methods, and may call them itself.
    if (on_process) return on_process(info, frames);
    const std::lock_guard lock(mutex_);
    // One result for each evaluator in multi-model mode, otherwise one or none: two entries give
    // two results, a tracker without an evaluator gives an empty vector.
    Results results(multi_model_ ? multi_model_->size() : evaluator_ ? 1 : 0);
    // Carries the id of the frame through to ReportLog::FrameReport.
    for (kr::TrackingHands& result : results) result.frame_id = info.frame_id;
    return results;
  }
  void preprocess(zell::ImageFrame&) override {}
  void set_evaluator(std::unique_ptr<zell::IEvaluator> evaluator) override {
    const std::lock_guard lock(mutex_);
    evaluator_ = std::move(evaluator);
    ++evaluators_set;
  }
  bool has_evaluator() const override {
    const std::lock_guard lock(mutex_);
    // Multi-model mode counts as having an evaluator even if its list is empty, since the optional
    // is asked and not its size.
    return evaluator_ || multi_model_;
  }
  FrameSubtractionMode get_frame_subtraction_mode() const override { return subtraction_mode; }
  void set_camera_orientation(zell::CameraOrientation orientation,
                              const std::shared_ptr<zell::CaptureDevice>& device) override {
    refuse_in_multi_model_mode();
    // Handed on to the device, where a test can read it back as ScriptedDevice::orientation.
    device->set_camera_orientation(orientation);
  }
  void set_image_mask(const zell::MaskConfig&, const std::shared_ptr<const zell::Calibration>&) override {
    ++masks_set;
  }
  void set_classifier_thresholds(float acquire, float) override {
    // Comes first, so a refused call leaves the old threshold in place.
    refuse_in_multi_model_mode();
    acquire_threshold = acquire;
  }
  std::pair<float, float> get_hand_confidences() const override { return {0.25f, 0.5f}; }
  bool get_auto_exposure_enabled() const override { return auto_exposure_; }
  void set_auto_exposure_enabled(bool enabled) override { auto_exposure_ = enabled; }
  void enter_multi_model_mode(Evaluators evaluators) override {
    const std::lock_guard lock(mutex_);
    // The single evaluator is kept beside the list. It is out of use until exit_multi_model_mode()
    // drops the list, and then counts again.
    multi_model_ = std::move(evaluators);
  }
  void exit_multi_model_mode() override {
    const std::lock_guard lock(mutex_);
    multi_model_.reset();
  }
  bool is_multi_model_mode() const override {
    const std::lock_guard lock(mutex_);
    return multi_model_.has_value();
  }
  void set_model_evaluation_paused(bool) override {}

 private:
  // Takes mutex_ through is_multi_model_mode(). The mutex isn't recursive, so callers must not
  // hold it yet.
  void refuse_in_multi_model_mode() const {
    if (is_multi_model_mode()) throw std::runtime_error("Operation not supported in multi-model mode");
  }

  mutable std::mutex mutex_;
  std::unique_ptr<zell::IEvaluator> evaluator_;
  std::optional<Evaluators> multi_model_;
  std::atomic<bool> auto_exposure_ = false;
};

// Gives out the same hand tracker on every request, so a test can set it up before the runner
// exists, and its counts and hooks last from one runner to the next.
class StubCreator : public zell::TrackingRunner::ResourceCreator {
 public:
  // Set these before the runner starts.
  std::vector<zell::Model> models{MakeModel(12)};
  // A test may put in a function that returns null, throws or blocks, to play a model that can't
  // be used or takes long to build.
  std::function<std::unique_ptr<zell::IEvaluator>(const zell::Model&)> on_create_evaluator = [](const auto& model) {
    return std::make_unique<StubEvaluator>(model);
  };
  const std::shared_ptr<StubHandTracker> hand_tracker = std::make_shared<StubHandTracker>();

  std::shared_ptr<zell::HandTracker> createHandTracker(std::shared_ptr<zell::CaptureDevice>,
                                                       const std::function<void(float)>&, zell::TrackingMode,
                                                       zell::Config&) override {
    return hand_tracker;
  }
  std::unique_ptr<zell::IEvaluator> createEvaluator(const std::shared_ptr<const zell::Calibration>&,
                                                    const zell::Model& model, const zell::StageParameters&,
                                                    std::optional<bool>) override {
    return on_create_evaluator(model);
  }
  std::unique_ptr<zell::IModelManager> createModelManager() override { return std::make_unique<Manager>(models); }
  // Throws when no model has the name, instead of giving a manager without models. Tests compare
  // the text, for example "Could not find model at: missing.zdat".
  std::unique_ptr<zell::IModelManager> createSpecificModelManager(const std::string& archive_name) override {
    std::vector<zell::Model> matching;
    for (const zell::Model& model : models)
      if (model.GetArchiveName() == archive_name) matching.push_back(model);
    if (matching.empty()) throw std::runtime_error("Could not find model at: " + archive_name);
    return std::make_unique<Manager>(matching);
  }

 private:
  // Has its own copy of the list, so a model added to the creator later shows up only in managers
  // made after that. Requirements are ignored and the order is kept, which makes the order in
  // `models` the one that the runner gets.
  struct Manager : zell::IModelManager {
    explicit Manager(std::vector<zell::Model> models_) : models(std::move(models_)) {}
    std::vector<zell::Model> getPlatformModels(const zell::ModelRequirements&) const override { return models; }
    const std::vector<zell::Model> models;
  };
};

// Keeps what a runner reports. Texts begin with the name of the report and the device id.
class ReportLog : public zell::TrackingRunner::Listener {
 public:
  struct FrameReport {
    uint32_t device_id;
    int64_t frame_id;
    uint32_t hand_count;
  };
  // The matrix shares its pixels with the runner's image and keeps its place within the larger
  // one, so a test can find out with locateROI() which cameras it shows.
  struct ImageReport {
    uint32_t device_id;
    zell::FrameInfo info;
    cv::Mat image;
  };

  // Waits until the text was reported that many times; false when that doesn't happen.
  bool wait_for(const std::string& text, long times = 1) {
    // Counts from the beginning of the log and not from the call. To wait for a second "status 1
    // 1" a test must ask for 2, and a text that is already there often enough returns at once.
    return wait([&] { return std::count(texts_.begin(), texts_.end(), text) >= times; });
  }
  // Waits for more frames than there are.
  bool wait_for_frames(size_t more = 1) {
    // The lock is released between this count and the wait. A frame that comes in between isn't
    // lost, as it already counts as one of the new ones.
    const size_t before = frames().size();
    return wait([&] { return frames_.size() >= before + more; });
  }
  bool wait_for_samples(size_t count) {
    return wait([&] { return samples_.size() >= count; });
  }
  // The getters return copies made under the lock, so a test can go through them while the runner
  // goes on reporting.
  std::vector<std::string> texts() const { return copy(texts_); }
  std::vector<FrameReport> frames() const { return copy(frames_); }
  std::vector<ImageReport> images() const { return copy(images_); }
  std::vector<ZellIMUEvent> samples() const { return copy(samples_); }

  void onStatusChanged(uint32_t id, zell::tracking_runner::MessageType reason, zell::TrackingRunner&) override {
    // The reason appears as the number of its enumerator, as in "status 1 2" for device 1.
    add("status {} {}", id, static_cast<int>(reason));
  }
  void onTrackingFrame(uint32_t id, const kr::TrackingHands& hands, const zell::TrackingRunner::PoseContext&,
                       float) override {
    // Frames, images and samples have their own lists. As texts they would come in numbers that
    // depend on timing, and tests couldn't compare texts() with an exact sequence.
    add(frames_, {id, hands.frame_id, hands.hand_count});
  }
  void onIMU(uint32_t, const ZellIMUEvent& sample, zell::TrackingRunner&) override { add(samples_, sample); }
  void onImage(uint32_t id, const zell::FrameInfo& info, const cv::Mat& image,
               const std::shared_ptr<const UndistortionTables>&, zell::TrackingRunner&) override {
    add(images_, {id, info, image});
  }
  void onDeviceFailure(uint32_t id, zell::TrackingRunner&) override { add("failure {}", id); }
  void onDeviceRecovered(uint32_t id, zell::TrackingRunner&) override { add("recovered {}", id); }
  void onTrackingModeChanged(uint32_t id, zell::TrackingMode mode, zell::TrackingRunner&) override {
    add("mode {} {}", id, to_string(mode));
  }
  void onTrackingLoopFailed(uint32_t id, const std::shared_ptr<zell::CaptureDevice>&, zell::TrackingRunner&) override {
    add("loop failed {}", id);
  }
  void onDeviceInfoChanged() override { add("info changed"); }
  void onFiducials(uint32_t id, const std::vector<kr::fiducial::Data>& detections,
                   const zell::TrackingRunner::PoseContext&) override {
    add("fiducials {} {}", id, detections.size());
  }
  void onHeadPose(uint32_t, const zell::HeadPose&, const zell::TrackingRunner::PoseContext&) override {}
  void onDeviceTemperature(uint32_t id, const std::vector<float>& temperatures) override {
    add("temperature {} {}", id, temperatures.size());
  }
  void onBrokenDeviceDetected(uint32_t id) override { add("broken {}", id); }

 private:
  // Record is deduced from the list alone, which lets callers pass the record as plain braces.
  template <typename Record>
  void add(std::vector<Record>& records, Record record) {
    const std::lock_guard lock(mutex_);
    records.push_back(std::move(record));
    changed_.notify_all();
  }
  // Makes the text before the other overload takes the lock, so formatting doesn't hold up other
  // threads.
  template <typename... Values>
  void add(fmt::format_string<Values...> format, Values&&... values) {
    add(texts_, fmt::format(format, std::forward<Values>(values)...));
  }
  template <typename Record>
  std::vector<Record> copy(const std::vector<Record>& records) const {
    const std::lock_guard lock(mutex_);
    return records;
  }
  // The condition runs with mutex_ held, so it must read the lists directly: frames() or texts()
  // would lock the mutex a second time. It is checked before the first wait and again after each
  // report. False means that it still didn't hold after 20 seconds, so a failing test ends instead
  // of hanging.
  template <typename Condition>
  bool wait(Condition condition) {
    std::unique_lock lock(mutex_);
    return changed_.wait_for(lock, std::chrono::seconds(20), condition);
  }

  mutable std::mutex mutex_;
  std::condition_variable changed_;
  std::vector<std::string> texts_;
  std::vector<FrameReport> frames_;
  std::vector<ImageReport> images_;
  std::vector<ZellIMUEvent> samples_;
};
