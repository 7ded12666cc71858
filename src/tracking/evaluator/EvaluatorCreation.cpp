/*
 * Builds an evaluator that is ready for its first frame, or returns null. It checks the model,
 * makes one engine per stage over a shared tensor map, then looks up the first stage's inputs by
 * class and fills them. The order matters: the first calibration is queued before initialise moves
 * it into its tensor, and the fed-back tensors are paired before the state is zeroed. Steps report
 * trouble by throwing, and create turns that into a log line and null.
 */
#include <algorithm>
#include <cstring>
#include <limits>
#include <stdexcept>

#include "foundation/config/Config.h"
#include "foundation/log/Logger.h"
#include "foundation/paths/Directories.h"
#include "tracking/evaluator/Evaluator.h"
#include "tracking/evaluator/ModelValidation.h"

// How an evaluator comes to be: choose the engines, bind the tensors, run once.

namespace zell {

namespace {

bool is_bone_length_correction_configured() {
  return Config(GetHandTrackerConfigPath()).Get("bone_length_correction", false);
}

void zero(const Tensor& tensor) {
  if (tensor.data) std::memset(tensor.data, 0, tensor.byte_size());
}

// Frames count their images in 8 bits, and the pixels of an image must be countable in 31.
bool takes_possible_images(const Model& model) {
  const auto [width, height] = model.GetImageResolution();
  // The largest image, 32767 x 32767, has 1,073,676,289 pixels, which is below 2^31 =
  // 2,147,483,648.
  constexpr uint64_t longest = std::numeric_limits<int16_t>::max();
  const int32_t cameras = model.GetCameraCount();
  return width > 0 && width <= longest && height > 0 && height <= longest && cameras > 0 && cameras <= 255;
}

}  // namespace

std::unique_ptr<Evaluator> Evaluator::create(const std::shared_ptr<const Calibration>& calibration, const Model& model,
                                             const StageParameters& parameters,
                                             std::optional<bool> bone_length_correction) {
  if (model.GetStages().empty() || !takes_possible_images(model)) {
    ZELL_LOG(console, debug, "Model {} in {} has no stages or no image size", model.GetName(), model.GetArchiveName());
    return nullptr;
  }
  try {
    if (!ValidStages(model)) return nullptr;
    ZELL_LOG(console, info, "Setting model: {} from {}", model.GetName(), model.GetArchiveName());
    const auto [width, height] = model.GetImageResolution();
    // Frame subtraction takes three images per camera, so two cameras make 6 channels with it and
    // 2 without.
    const int32_t channels = model.GetCameraCount() * (model.UsesFrameSubtraction() ? 3 : 1);
    ZELL_LOG(console, debug, "Creating Evaluator");
    std::unique_ptr<Evaluator> evaluator(
        new Evaluator(model, {static_cast<int32_t>(width), static_cast<int32_t>(height), channels}, parameters));
    // Must come before initialise, which takes the calibration from the holder made here.
    evaluator->set_first_calibration(calibration);
    ZELL_LOG(console, debug, "Configured image shape to {}x{}x{}", width, height, channels);
    ZELL_LOG(console, debug, "Configured input tensor shape to {}x{}x{}", width, height, channels);
    // A false from the caller wins over the settings, which are read when no value was given.
    // Switching the correction on throws when the user's length file can't be opened, and then
    // there is no evaluator.
    if (bone_length_correction ? *bone_length_correction : is_bone_length_correction_configured())
      evaluator->enable_bone_length_correction();
    ZELL_LOG(console, debug, "Initialising evaluator...");
    evaluator->initialise();
    ZELL_LOG(console, debug, "Created evaluator");
    return evaluator;
  } catch (const std::exception& error) {
    // The unfinished evaluator has been destroyed by now, so no caller gets to see one.
    ZELL_LOG(console, error, "An exception initialising Evaluator: {}", error.what());
    return nullptr;
  }
}

// The name leads to an entry in each of two places: for stage 0 the counter is
// evaluator::duration::stages::0 and the metric duration::stages::0.
Evaluator::Duration::Duration(MetricProvider& metrics, const std::string& name)
    : counter(StatsCounter::instance().counter("evaluator::duration::" + name)),
      metric(metrics.CreateMetric<long>("duration::" + name)) {
  metric.Enable();
}

Evaluator::Evaluator(const Model& model, ImageShape image_shape, const StageParameters& parameters)
    : model_(model), image_shape_(image_shape) {
  const auto& stages = model_.GetStages();
  for (size_t stage = 0; stage < stages.size(); ++stage) {
    // input() casts the front stage without a check, so the first one has to be made as a
    // ModelInputEvaluator.
    if (stage == 0)
      stages_.push_back(
          std::make_unique<ModelInputEvaluator>(stages[stage], tensors_, parameters, model_.GetThreadCount()));
    else
      stages_.push_back(
          std::make_unique<ModelStageEvaluator>(stages[stage], tensors_, parameters, model_.GetThreadCount()));
    // evaluate uses one index for stages and durations, so both lists must grow together.
    stage_durations_.emplace_back(metrics_, "stages::" + std::to_string(stage));
  }
}

std::string Evaluator::first_input_identifier(const std::string& class_prefix) const {
  return make_unique_identifier(input().GetInputTensorInfo(class_prefix).front());
}

void Evaluator::set_first_calibration(const std::shared_ptr<const Calibration>& calibration) {
  if (!calibration) throw std::runtime_error("The device has no calibration");
  calibration_tensor_ = first_input("calibration");
  // With the tensor's element count as the limit, a calibration that is too large is refused here,
  // before it is queued.
  new_calibration_ = std::make_unique<CalibrationValues>(calibration_tensor_->tensor.element_count);
  if (!new_calibration_->set(*calibration)) throw std::runtime_error("The calibration doesn't fit the model");
}

void Evaluator::enable_bone_length_correction() {
  bone_lengths_.emplace();
  last_pose_left_ = first_input("last_pose_l");
  last_pose_right_ = first_input("last_pose_r");
}

void Evaluator::initialise() {
  ZELL_LOG(console, debug, "In initialise()");
  images_.emplace(input(), tensors_, image_shape_, stages_.size() == 1, usesFrameSubtraction());
  ZELL_LOG(console, debug, "Parsing manual updates");
  // Must precede zero_state, which chooses the tensors to clear by whether any updates were found.
  parseManualUpdates();
  ZELL_LOG(console, debug, "Zeroing tensors..");
  zero_state();
  images_->write_shape();
  ZELL_LOG(console, debug, "Setting calibration. Calibration tensor: {}", first_input_identifier("calibration"));
  // Moves in the calibration queued by set_first_calibration, so the run at the end already works
  // with it.
  take_calibration();
  ZELL_LOG(console, debug, "Setting init and kill threshold tensors");
  input().InitialiseInitKillThresholds();
  if (usesFrameSubtraction()) bind_exposure_gain_alpha();
  ZELL_LOG(console, debug, "Setting filter tensors");
  input().setFilterTensors();
  ZELL_LOG(console, debug, "Invoking");
  // A trial run: a model that can't run is found here and not at the first frame.
  if (!evaluate()) throw std::runtime_error("The model doesn't run");
}

// The last stage's metadata pairs inputs of the first stage with outputs of its own, which is why
// the two names are resolved through different metadata.
void Evaluator::parseManualUpdates() {
  const ITensorMetadata& last = stages_.back()->metadata();
  for (const auto& [input_name, value_name] : last.GetInputValueMap("manual_update")) {
    const ManualUpdate update{tensor_at(input().metadata().GetUniqueIdentifier(input_name)),
                              tensor_at(last.GetUniqueIdentifier(value_name))};
    // applyManualUpdates copies the input's whole size without a test of its own, so a smaller
    // source would be read past its end.
    if (update.source->tensor.byte_size() < update.input->tensor.byte_size())
      throw std::runtime_error("The model's " + value_name + " is too small to become its " + input_name);
    manual_updates_.push_back(update);
  }
}

void Evaluator::zero_state() {
  const ITensorMetadata& first = input().metadata();
  // With several stages and no manual updates, the state is in the first stage's inputs of the
  // state_variable format. Otherwise, and for a single stage in any case, the two lists below name
  // it.
  if (stages_.size() >= 2 && manual_updates_.empty()) {
    for (const auto& state : first.GetTensorsByFormat("state_variable", TensorDirection::Input))
      zero(tensor_at(make_unique_identifier(state))->tensor);
    return;
  }
  for (const char* list : {"manual_init", "manual_update"})
    for (const std::string& name : first.GetInputList(list)) zero(input().getTensorByName(name));
}

void Evaluator::bind_exposure_gain_alpha() {
  try {
    exposure_gain_alpha_tensor_ = first_input("exposure_gain_alpha");
  } catch (const std::exception& error) {
    ZELL_LOG(console, debug, "Failed to get input class metadata with {}, trying legacy type {}. Error: {}",
             "exposure_gain_alpha", "ega", error.what());
    // This lookup is outside the try block, so if it fails too the exception goes on to create.
    exposure_gain_alpha_tensor_ = first_input("ega");
  }
  ZELL_LOG(console, debug, "Setting exposure, gain and alpha tensor");
  // The trial run has no frames to take values from and works with these.
  setDefaultExposureGainAlpha();
}

}  // namespace zell
