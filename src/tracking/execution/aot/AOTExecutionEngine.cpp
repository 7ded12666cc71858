#include "tracking/execution/aot/AOTExecutionEngine.h"

#include <algorithm>
#include <stdexcept>
#include <utility>

#include "foundation/log/Logger.h"

namespace zell::aot {

template <typename Functions>
AOTExecutionEngine<Functions>::~AOTExecutionEngine() {
  if (is_ready()) functions_.delete_state(state_);
}

template <typename Functions>
bool AOTExecutionEngine<Functions>::initialise(AOTLibrary&& library, const Parameters& parameters,
                                               std::optional<int32_t> thread_count) {
  library_ = std::move(library);
  if (!functions_.resolve(library_)) return false;
  state_ = functions_.make_state(thread_count);
  metadata_ = std::make_shared<AOTMetadata>();
  for (const auto& [name, value] : parameters) metadata_->AddParam(name, value);
  register_tensors(functions_.inputs(), TensorDirection::Input, inputs_);
  register_tensors(functions_.outputs(), TensorDirection::Output, outputs_);
  return is_ready() && bind_inputs();
}

template <typename Functions>
void AOTExecutionEngine<Functions>::register_tensors(const AOTDescriptionList& descriptions, TensorDirection direction,
                                                     std::vector<StageTensor>& registered) {
  for (uint64_t i = 0; i < descriptions.count; ++i) {
    const StageTensor& tensor = registered.emplace_back(descriptions.items[i], direction, tensors_);
    const TensorDescription& description = tensor.description();
    metadata_->AddTensor(description);
    ZELL_LOG(user, debug, "{}: {} {} {}", direction == TensorDirection::Input ? "Input" : "Output", description.name,
             description.tensor_class, description.format);
  }
}

template <typename Functions>
bool AOTExecutionEngine<Functions>::bind_inputs() {
  for (size_t input = 0; input < inputs_.size(); ++input) {
    index_image_input(input);
    if (keeps_own_value(inputs_[input])) continue;
    if (!inputs_[input].is_usable()) return false;
    bind(inputs_[input]);
  }
  if (!image_inputs_.empty() && static_cast<size_t>(image_inputs_.rbegin()->first) != image_inputs_.size() - 1)
    throw std::runtime_error("The numbers of the input image tensors have gaps");
  return true;
}

template <typename Functions>
void AOTExecutionEngine<Functions>::index_image_input(size_t input) {
  const std::string all = "input_image";
  const auto class_of = [this](size_t position) { return inputs_[position].description().tensor_class; };
  const std::string tensor_class = class_of(input);
  if (!tensor_class.starts_with(all)) return;
  const bool takes_all = tensor_class == all;
  if (takes_all && !image_inputs_.empty())
    throw std::runtime_error("If an un-numbered input tensor class is given, there can be no others");
  if (!image_inputs_.empty() && class_of(image_inputs_.begin()->second) == all)
    throw std::runtime_error(
        "Combined image input tensor class has already been added, there cannot be any numbered ones");
  if (!image_inputs_.emplace(takes_all ? 0 : camera_of(tensor_class), input).second)
    throw std::runtime_error("Tried to assign an index to the same input image tensor twice");
}

// Such an input is never bound, so that the library goes on using the value that was compiled in.
template <typename Functions>
bool AOTExecutionEngine<Functions>::keeps_own_value(const StageTensor& input) const {
  const auto& [name, tensor_class, format, direction] = input.description();
  return (format == "classifier_threshold" || format == "filter_parameter") &&
         metadata_->UsesModelDefault(tensor_class);
}

template <typename Functions>
void AOTExecutionEngine<Functions>::bind(const StageTensor& input) const {
  functions_.set_input(state_, input.index(), input.type(), input.data());
}

template <typename Functions>
bool AOTExecutionEngine<Functions>::follow_replaced_buffers() {
  for (StageTensor& input : inputs_) {
    const auto buffer = input.follow(tensors_);
    if (buffer == StageTensor::Buffer::Same || keeps_own_value(input)) continue;
    if (buffer == StageTensor::Buffer::Unfit) return false;
    bind(input);
  }
  return std::none_of(outputs_.begin(), outputs_.end(),
                      [this](StageTensor& output) { return output.follow(tensors_) == StageTensor::Buffer::Unfit; });
}

template <typename Functions>
bool AOTExecutionEngine<Functions>::invoke() {
  if (!is_ready() || !follow_replaced_buffers()) return false;
  const bool succeeded = functions_.run(state_);
  for (const StageTensor& output : outputs_) {
    if (!output.is_usable()) return false;
    functions_.get_output(state_, output.index(), output.type(), output.data());
  }
  return succeeded;
}

template <typename Functions>
void AOTExecutionEngine<Functions>::set_input_images(const std::vector<const uint8_t*>& images) {
  if (images.size() != image_inputs_.size())
    throw std::runtime_error(
        fmt::format("Mismatch between number of input tensors ({}) and number of images given to the model ({})",
                    image_inputs_.size(), images.size()));
  for (const auto& [camera, position] : image_inputs_) {
    const StageTensor& input = inputs_[position];
    if (input.type() != ElementType::UInt8)
      throw std::runtime_error("Camera images don't fit the type of the input " + input.description().name);
    functions_.set_input(state_, input.index(), ElementType::UInt8, images[camera]);
  }
}

template <typename Functions>
bool AOTExecutionEngine<Functions>::reshape_tensor(const std::string& identifier, const std::vector<int32_t>& shape,
                                                   TensorMap&) {
  const auto found = tensors_.find(identifier);
  return found != tensors_.end() && found->second->tensor.shape == shape;
}

template class AOTExecutionEngine<AOTv1Functions>;
template class AOTExecutionEngine<AOTv2Functions>;

namespace {

template <typename Engine>
std::shared_ptr<ExecutionEngine> make_engine(const char* name, AOTLibrary&& library, TensorMap& tensors,
                                             const Parameters& parameters, std::optional<int32_t> thread_count) {
  const auto engine = std::make_shared<Engine>(tensors);
  if (!engine->initialise(std::move(library), parameters, thread_count)) {
    ZELL_LOG(user, error, "ERROR: failed to initialise {} execution engine", name);
    throw std::runtime_error(fmt::format("failed to initialise {} execution engine", name));
  }
  ZELL_LOG(user, info, "Initialised {} execution engine", name);
  return engine;
}

}  // namespace

std::shared_ptr<ExecutionEngine> create_execution_engine(const std::vector<uint8_t>& library_bytes, TensorMap& tensors,
                                                         const Parameters& parameters,
                                                         std::optional<int32_t> thread_count) {
  remove_stale_temporary_files();
  AOTLibrary library;
  if (!library.load_from_data(library_bytes)) {
    ZELL_LOG(user, error, "ERROR: failed to load AOT model of size {}", library_bytes.size());
    throw std::runtime_error("Failed to load AOT model");
  }
  if (library.get_api_version() == 3)
    return make_engine<AOTv2ExecutionEngine>("AOTv2", std::move(library), tensors, parameters, thread_count);

  const int32_t version = library.get_abi_version();
  ZELL_LOG(user, info, "Loaded AOT model with ABI version {}", version);
  if (version != 1 && version != 2) {
    ZELL_LOG(user, error, "ERROR: AOT model reported unknown ABI version {}", version);
    throw std::runtime_error("AOT model reported unknown ABI version");
  }
  return make_engine<AOTv1ExecutionEngine>("AOTv1", std::move(library), tensors, parameters, thread_count);
}

std::shared_ptr<ITensorMetadata> get_metadata(const std::shared_ptr<ExecutionEngine>& engine) {
  if (const auto first = dynamic_cast<const AOTv1ExecutionEngine*>(engine.get())) return first->metadata();
  if (const auto second = dynamic_cast<const AOTv2ExecutionEngine*>(engine.get())) return second->metadata();
  return nullptr;
}

}  // namespace zell::aot
