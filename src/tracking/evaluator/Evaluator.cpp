/*
 * Turns camera frames into a pose, image patches and gestures. For each frame it first fills the
 * first stage's inputs: state fed back from the last run, a newly set calibration, thresholds,
 * this frame's camera poses and the images. Then it runs the stages in order on their shared
 * tensors, stopping at the first that fails, and reads the results out of the same tensors.
 * Calibrations and thresholds set from other threads wait in their own holders until the frame's
 * thread picks them up, so the tensors are written between runs and not during one.
 */
#include "tracking/evaluator/Evaluator.h"

#include <algorithm>
#include <bit>
#include <stdexcept>
#include <utility>

#include "foundation/log/Logger.h"
#include "foundation/metrics/ScopeProfiler.h"
#include "tracking/evaluator/PipelineFailure.h"
#include "wire/telemetry/TelemetryHost.h"

// The work on each frame; EvaluatorCreation.cpp makes the evaluator.

namespace zell {

namespace {

// The index of the first of the largest values; nothing when the tensor holds no floats.
std::optional<uint32_t> largest_value(const Tensor& tensor) {
  if (!tensor.holds_floats(1)) return std::nullopt;
  const auto* values = static_cast<const float*>(tensor.data);
  // max_element returns the first of equal values, so {0.1, 0.7, 0.7} gives 1.
  return static_cast<uint32_t>(std::max_element(values, values + tensor.element_count) - values);
}

}  // namespace

// Value and mark travel in one atomic word, so a reader can't see one without the other. The 1
// tells a waiting 0.0, whose bits are all 0, from no value at all: 0.5 becomes 0x3F00000000000001.
void Evaluator::PendingThreshold::set(float value) {
  word_ = uint64_t{std::bit_cast<uint32_t>(value)} << 32 | 1;
}

std::optional<float> Evaluator::PendingThreshold::take() {
  // Reading and clearing are one step; a value set just after it waits for the next take instead
  // of being lost.
  const uint64_t word = word_.exchange(0);
  if (word == 0) return std::nullopt;
  return std::bit_cast<float>(static_cast<uint32_t>(word >> 32));
}

void Evaluator::Duration::record(Clock::time_point start) {
  const auto nanoseconds = std::chrono::nanoseconds(Clock::now() - start).count();
  counter = static_cast<uint64_t>(nanoseconds);
  metric.Update(nanoseconds);
}

// The result of set is dropped: a calibration too large for the model has been logged there, and
// the tensor keeps the present one.
void Evaluator::setCameraCalibration(const std::shared_ptr<const Calibration>& calibration) {
  if (calibration)
    new_calibration_->set(*calibration);
  else
    ZELL_LOG(console, warning, "No calibration given, keeping the present one");
}

void Evaluator::setInitThreshold(float threshold) {
  if (input().metadata().UsesModelDefault("init_threshold"))
    throw std::runtime_error(
        "The model's init threshold cannot be overridden because the model is configured to use default values.");
  ZELL_LOG(console, info, "Set init_threshold_override to {}", threshold);
  // A frame may be running on another thread, so the value waits for evaluate instead of changing
  // the input under a working stage.
  pending_init_threshold_.set(threshold);
}

void Evaluator::setKillThreshold(float threshold) {
  if (input().metadata().UsesModelDefault("kill_threshold")) throw std::runtime_error("model default value is using");
  ZELL_LOG(console, info, "Set kill_threshold_override to {}", threshold);
  pending_kill_threshold_.set(threshold);
}

// A 0 from the first stage counts as no threshold there, and the last stage is asked instead.
float Evaluator::getKillThreshold() const {
  const float threshold = stages_.front()->getKillThreshold();
  return threshold != 0 ? threshold : stages_.back()->getKillThreshold();
}

EvaluatorOutput Evaluator::getOutput(const Frames& frames, const std::shared_ptr<const Calibration>& calibration) {
  const ProfiledScope scope("getOutput");
  const auto start = Clock::now();
  // The whole calibration goes in before this frame's camera poses; the other way round it would
  // overwrite them.
  take_calibration();
  applyManualUpdates();
  // A threshold that is waiting now is picked up later, in evaluate, and so comes too late for
  // this step of the frame.
  input().InitialiseInitKillThresholds();
  if (calibration) applyCalibrationUpdates(*calibration);
  images_->write_shape();
  images_->write(frames);
  if (usesFrameSubtraction()) {
    setDefaultExposureGainAlpha();
    setExposureGainAlphaTensor(frames);
  }
  setup_duration_.record(start);
  return post_process(evaluate());
}

// Feeds outputs of the last run back as inputs, so it must come before the stages overwrite them.
// The copy takes the input's size; parseManualUpdates has refused sources that are smaller.
void Evaluator::applyManualUpdates() {
  for (const auto& [input, source] : manual_updates_)
    std::copy_n(source->storage.begin(), input->storage.size(), input->storage.begin());
}

void Evaluator::take_calibration() {
  const auto values = new_calibration_->take();
  if (!values) return;
  const size_t length = values->size() * sizeof(float);
  const size_t capacity = calibration_tensor_->tensor.byte_size();
  if (capacity < length) {
    ZELL_LOG(
        console, error,
        "cannot set calibration tensor {}, configured data is too large for tensor calib_bytes {} tcalib.bytes {}!",
        "calibration", length, capacity);
    throw std::runtime_error("Calibration data too large for the tensor");
  }
  auto* target = static_cast<uint8_t*>(calibration_tensor_->tensor.data);
  std::copy_n(reinterpret_cast<const uint8_t*>(values->data()), length, target);
  // Without this, the end of a longer calibration would remain behind a shorter one.
  std::fill(target + length, target + capacity, uint8_t{0});
  // applyCalibrationUpdates measures against this count and not against the tensor, so a frame's
  // matrices can't reach into the zeroed tail.
  calibration_size_ = values->size();
}

void Evaluator::applyCalibrationUpdates(const Calibration& calibration) {
  for (const auto& [values, first] : calibration.get_extrinsic_matrices()) {
    // The first two tests keep the subtraction from wrapping round. With 100 values in the tensor,
    // a matrix of 12 values at 90 is refused, because 10 places are left.
    if (first < 0 || static_cast<uint64_t>(first) > calibration_size_ || values.size() > calibration_size_ - first)
      throw std::runtime_error("The calibration update doesn't fit the model's calibration");
    std::copy_n(reinterpret_cast<const uint8_t*>(values.data()), values.size() * sizeof(float),
                static_cast<uint8_t*>(calibration_tensor_->tensor.data) + first * sizeof(float));
  }
}

void Evaluator::setDefaultExposureGainAlpha() {
  const size_t count = static_cast<uint8_t>(image_shape_.channels) * size_t{3};
  Tensor& tensor = exposure_gain_alpha_tensor_->tensor;
  for (size_t i = 0; i < count; ++i) {
    tensor.set_element(i, 1);
    tensor.set_element(count + i, 1);
    tensor.set_element(2 * count + i, 0);
  }
}

void Evaluator::setExposureGainAlphaTensor(const Frames& frames) {
  std::vector<float> values;
  // The values lie by kind and then by frame: three frames with two values in each list put
  // exposures at 0 to 5, gains at 6 to 11 and alphas at 12 to 17.
  for (const auto list : {&ImageFrame::exposure, &ImageFrame::gain, &ImageFrame::alpha})
    for (const auto& frame : frames)
      for (const uint32_t value : (*frame.*list)()) values.push_back(static_cast<float>(value));

  const size_t length = values.size() * sizeof(float);
  const Tensor& tensor = exposure_gain_alpha_tensor_->tensor;
  if (tensor.byte_size() < length) {
    ZELL_LOG(console, error,
             "cannot set exposure, gain and alpha tensor {}, configured data is too large for tensor ega_bytes {} "
             "ega_tensor.bytes {}!",
             "exposure_gain_alpha", length, tensor.byte_size());
    throw std::runtime_error("Exposure, gain and alpha data too large for the tensor");
  }
  std::copy_n(reinterpret_cast<const uint8_t*>(values.data()), length, static_cast<uint8_t*>(tensor.data));
}

// False when a stage failed: what later stages and the outputs hold then is left from an earlier frame.
bool Evaluator::evaluate() {
  const ProfiledScope scope("evaluate");
  if (const auto threshold = pending_init_threshold_.take()) input().setInitThreshold(*threshold);
  if (const auto threshold = pending_kill_threshold_.take()) input().setKillThreshold(*threshold);
  for (size_t stage = 0; stage < stages_.size(); ++stage) {
    const auto start = Clock::now();
    ZELL_LOG(console, trace, "Evaluating stage {}", stage);
    const bool succeeded = stages_[stage]->invoke();
    stage_durations_[stage].record(start);
    if (succeeded) continue;
    // The flag is shared with read_pose and not reset, so a model that keeps failing is logged
    // once and not at each frame.
    if (!failure_logged_) ZELL_LOG(console, error, "Stage {} of model {} failed to run", stage, model_.GetName());
    failure_logged_ = true;
    return false;
  }
  return true;
}

EvaluatorOutput Evaluator::post_process(bool succeeded) {
  const ProfiledScope scope("postProcess");
  const auto start = Clock::now();
  EvaluatorOutput output;
  output.pose = read_pose(succeeded);
  if (start - last_profiler_report_ >= std::chrono::seconds(1)) {
    ScopeProfiler::instance().Report();
    last_profiler_report_ = start;
  }
  output.patches = getRawPatchTensors(*output.pose);
  // After a failed run the gesture tensors may still hold an earlier frame's values.
  if (succeeded) output.gestures = read_gestures();
  cleanup_duration_.record(start);
  return output;
}

std::unique_ptr<PoseData> Evaluator::read_pose(bool succeeded) {
  static const std::string identifier = make_unique_identifier("hand_data", "hands184");
  const Tensor& hands = tensor_at(identifier)->tensor;
  if (!succeeded || !hands.holds_floats(GenericPoseData::value_count)) {
    if (!std::exchange(failure_logged_, true))
      ZELL_LOG(console, error, "Could not find pose data. Returning empty default");
    fail_for_developers();
    // The caller relies on a pose being there, so a failed run gives one of the full size with all
    // values 0.
    return std::make_unique<GenericPoseData>(std::vector<float>(GenericPoseData::value_count));
  }
  const auto* values = static_cast<const float*>(hands.data);
  // The correction gets a copy of the hand values, so the telemetry below sends them as the model
  // made them.
  auto pose = correct_bone_lengths({values, values + hands.element_count});
  if (TelemetryHost* host = TelemetryHost::GetInstance())
    if (const auto streaming = host->GetHandPoseStreaming()) streaming->SendHandPoseData(values, hands.element_count);
  return pose;
}

std::unique_ptr<PoseData> Evaluator::correct_bone_lengths(std::vector<float> values) {
  if (!bone_lengths_) return std::make_unique<GenericPoseData>(std::move(values));
  // Learning comes first: after the correction it would measure the very lengths that were just
  // applied.
  bone_lengths_->learn(GenericPoseData(values), getKillThreshold());
  bone_lengths_->correct_left(&values[GenericPoseData::left_joints_at]);
  bone_lengths_->correct_right(&values[GenericPoseData::right_joints_at]);
  // 24 joints with 3 coordinates each, which is what apply_bone_lengths reads and writes.
  constexpr size_t corrected_values = 72;
  if (last_pose_left_->tensor.holds_floats(corrected_values))
    bone_lengths_->correct_left(static_cast<float*>(last_pose_left_->tensor.data));
  if (last_pose_right_->tensor.holds_floats(corrected_values))
    bone_lengths_->correct_right(static_cast<float*>(last_pose_right_->tensor.data));
  return std::make_unique<GenericPoseData>(std::move(values));
}

std::vector<Tensor> Evaluator::getRawPatchTensors(const PoseData& pose) const {
  std::vector<Tensor> patches;
  // A hand that isn't present adds no entry, so a single patch may belong to either hand and the
  // pose has to tell which.
  const auto add = [&](float present, const char* tensor_class) {
    if (present == 0) return;
    Tensor patch = stages_.back()->getOutputTensorByClass(tensor_class);
    if (patch.holds_floats(0)) patches.push_back(std::move(patch));
  };
  add(pose.left_present()[0], "patch_l_raw");
  add(pose.right_present()[0], "patch_r_raw");
  return patches;
}

// Gives both gestures or none: it is enough that one hand's tensor is missing or holds no floats.
std::optional<std::pair<uint32_t, uint32_t>> Evaluator::read_gestures() const {
  const auto left = tensors_.find("gesture_l|opaque"), right = tensors_.find("gesture_r|opaque");
  if (left == tensors_.end() || right == tensors_.end()) return std::nullopt;
  const auto left_gesture = largest_value(left->second->tensor), right_gesture = largest_value(right->second->tensor);
  if (!left_gesture || !right_gesture) return std::nullopt;
  return std::pair(*left_gesture, *right_gesture);
}

}  // namespace zell
