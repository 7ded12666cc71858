// Runs the stages of a model on camera frames.
#pragma once

#include <atomic>
#include <chrono>
#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "foundation/metrics/MetricProvider.h"
#include "foundation/metrics/StatsCounter.h"
#include "tracking/evaluator/BoneLengthCorrection.h"
#include "tracking/evaluator/CalibrationValues.h"
#include "tracking/evaluator/IEvaluator.h"
#include "tracking/evaluator/ImageInput.h"
#include "tracking/evaluator/ModelStageEvaluator.h"

namespace zell {

// All stages work on the tensors of one map: what one stage writes is what a later one reads. The evaluator fills the
// first stage's inputs, runs the stages in order and hands out what the last one made. It has run once before create
// returns it, and never changes its model.
class Evaluator : public IEvaluator {
 public:
  // Null, with a log line, for a model that can't be run. The parameters may set "init_threshold" and "kill_threshold";
  // without a value for the bone length correction the server's settings decide.
  static std::unique_ptr<Evaluator> create(const std::shared_ptr<const Calibration>& calibration, const Model& model,
                                           const StageParameters& parameters,
                                           std::optional<bool> bone_length_correction);

  EvaluatorOutput getOutput(const std::vector<std::shared_ptr<const ImageFrame>>& frames,
                            const std::shared_ptr<const Calibration>& calibration) override;
  void setCameraCalibration(const std::shared_ptr<const Calibration>& calibration) override;
  void setInitThreshold(float threshold) override;
  void setKillThreshold(float threshold) override;
  float getInitThreshold() const override { return input().getInitThreshold(); }
  float getKillThreshold() const override;
  Model getModel() const override { return model_; }
  bool usesFrameSubtraction() const override { return model_.UsesFrameSubtraction(); }

 private:
  using SharedTensor = std::shared_ptr<OwningTensor>;
  using Frames = ImageInput::Frames;
  using Clock = std::chrono::steady_clock;

  // A tensor of the last stage that becomes an input of the next frame.
  struct ManualUpdate {
    SharedTensor input, source;
  };
  // A value that another thread sets and the evaluator picks up.
  class PendingThreshold {
   public:
    void set(float value);
    std::optional<float> take();

   private:
    std::atomic<uint64_t> word_{0};  // the value in the high half, 1 in the low half while it waits
  };
  // Times of one step, in nanoseconds.
  struct Duration {
    Duration(MetricProvider& metrics, const std::string& name);
    void record(Clock::time_point start);

    StatsCounter::Counter& counter;
    kr::ValueMetric<long>& metric;
  };
  Evaluator(const Model& model, ImageShape image_shape, const StageParameters& parameters);

  ModelInputEvaluator& input() const { return static_cast<ModelInputEvaluator&>(*stages_.front()); }
  std::string first_input_identifier(const std::string& class_prefix) const;
  const SharedTensor& tensor_at(const std::string& identifier) const { return tensors_.at(identifier); }
  const SharedTensor& first_input(const std::string& class_prefix) const {
    return tensor_at(first_input_identifier(class_prefix));
  }

  // Steps of create, in their order.
  void set_first_calibration(const std::shared_ptr<const Calibration>& calibration);
  void enable_bone_length_correction();
  void initialise();
  void parseManualUpdates();
  void zero_state();
  void bind_exposure_gain_alpha();

  // Steps of a frame.
  void applyManualUpdates();
  void take_calibration();
  void applyCalibrationUpdates(const Calibration& calibration);
  void setDefaultExposureGainAlpha();
  void setExposureGainAlphaTensor(const Frames& frames);
  bool evaluate();
  EvaluatorOutput post_process(bool succeeded);
  std::unique_ptr<PoseData> read_pose(bool succeeded);
  std::unique_ptr<PoseData> correct_bone_lengths(std::vector<float> values);
  std::vector<Tensor> getRawPatchTensors(const PoseData& pose) const;
  std::optional<std::pair<uint32_t, uint32_t>> read_gestures() const;

  const Model model_;
  const ImageShape image_shape_;
  // Before the stages, whose engines work on them to the last.
  TensorMap tensors_;
  std::vector<std::unique_ptr<ModelStageEvaluator>> stages_;  // the first is a ModelInputEvaluator

  // Inputs of the first stage. The exposure is empty when the model takes none.
  std::optional<ImageInput> images_;
  SharedTensor calibration_tensor_;
  SharedTensor exposure_gain_alpha_tensor_;
  std::vector<ManualUpdate> manual_updates_;

  std::unique_ptr<CalibrationValues> new_calibration_;
  size_t calibration_size_ = 0;  // values in the calibration tensor
  PendingThreshold pending_init_threshold_, pending_kill_threshold_;

  std::optional<BoneLengthCorrection> bone_lengths_;  // empty while the correction is off
  SharedTensor last_pose_left_, last_pose_right_;     // the model's memory of the hands, corrected along with them

  MetricProvider metrics_{"evaluator", "Evaluator"};
  Duration setup_duration_{metrics_, "setup"}, cleanup_duration_{metrics_, "cleanup"};
  std::vector<Duration> stage_durations_;
  Clock::time_point last_profiler_report_ = Clock::now();
  bool failure_logged_ = false;
};

}  // namespace zell
