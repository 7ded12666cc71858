#include "tracking/execution/tflite/TFLiteExecutionEngine.h"

#include <tensorflow/lite/c/common.h>

#include <algorithm>
#include <cstdarg>
#include <cstdio>
#include <cstring>
#include <stdexcept>
#include <utility>

#include "foundation/log/Logger.h"
#include "tracking/execution/FileMetadata.h"
#include "tracking/execution/tflite/Library.h"
#include "tracking/execution/tflite/UnreadResults.h"

namespace zell::tflite {

namespace {

ElementType element_type_of(TfLiteType type) {
  switch (type) {
    case kTfLiteNoType:
      return ElementType::None;
    case kTfLiteUInt8:
      return ElementType::UInt8;
    case kTfLiteInt8:
      return ElementType::Int8;
    case kTfLiteInt16:
      return ElementType::Int16;
    case kTfLiteFloat16:
      return ElementType::Float16;
    case kTfLiteInt32:
      return ElementType::Int32;
    case kTfLiteFloat32:
      return ElementType::Float32;
    case kTfLiteFloat64:
      return ElementType::Float64;
    case kTfLiteInt64:
      return ElementType::Int64;
    case kTfLiteComplex64:
      return ElementType::Complex64;
    case kTfLiteString:
      throw std::runtime_error("Unsupported kTfLiteString tensor type.");
    case kTfLiteBool:
      throw std::runtime_error("Unsupported kTfLiteBool tensor type.");
    case kTfLiteComplex128:
      throw std::runtime_error("Unsupported kTfLiteComplex128 tensor type.");
    default:
      throw std::runtime_error("Unknown tensor type.");
  }
}

std::vector<int32_t> shape_of(const TfLiteTensor& tensor) {
  if (!tensor.dims) return {};
  return {tensor.dims->data, tensor.dims->data + tensor.dims->size};
}

std::string name_of(const TfLiteTensor& tensor) {
  return tensor.name ? tensor.name : "";
}

// Constant outputs and those that the library sizes while it runs: fetch_moved_outputs copies them.
bool keeps_own_memory(const TfLiteTensor& tensor) {
  return tensor.allocation_type == kTfLiteDynamic || tensor.allocation_type == kTfLiteMmapRo;
}

// What the library says of an error. Once a run has failed, every frame may bring the same again.
void log_error(void* run_has_failed, const char* format, va_list arguments) {
  if (*static_cast<const bool*>(run_has_failed)) return;
  char text[500];
  std::vsnprintf(text, sizeof text, format, arguments);
  ZELL_LOG(console, error, "[tflite] {}", text);
}

}  // namespace

std::shared_ptr<TFLiteExecutionEngine> TFLiteExecutionEngine::create(const std::vector<uint8_t>& model,
                                                                     const std::shared_ptr<ITensorMetadata>& metadata,
                                                                     TensorMap& tensors) {
  auto engine = std::make_shared<TFLiteExecutionEngine>();
  return engine->load_graph(model, *metadata, tensors) ? engine : nullptr;
}

bool TFLiteExecutionEngine::load_graph(const std::vector<uint8_t>& model, const ITensorMetadata& metadata,
                                       TensorMap& tensors) {
  model_data_ = model;
  tensors_ = &tensors;
  if (!model_data_.empty()) model_.reset(TfLiteModelCreate(model_data_.data(), model_data_.size()));
  if (!model_) {
    ZELL_LOG(console, error, "failed to load TFLite model");
    return false;
  }
  if (!create_interpreter()) {
    ZELL_LOG(console, error, "InterpreterBuilder returned status {}, interpreter is {}", static_cast<int>(kTfLiteError),
             static_cast<const void*>(nullptr));
    unload();
    return false;
  }
  index_tensors(metadata);
  if (!allocate_tensors(tensors)) {
    ZELL_LOG(console, error, "TFLite failed to allocate tensors");
    unload();
    return false;
  }
  index_passthrough_tensors(metadata, tensors);
  return true;
}

// The network runs on the thread that calls, next to the other threads of the server: one thread each.
bool TFLiteExecutionEngine::create_interpreter() {
  if (!has_unread_results(model_.get())) {
    auto delegate_options = TfLiteXNNPackDelegateOptionsDefault();
    delegate_options.num_threads = 1;
    delegate_.reset(TfLiteXNNPackDelegateCreate(&delegate_options));
  }
  const auto create = [this] {
    const std::unique_ptr<TfLiteInterpreterOptions, Deleter> options(TfLiteInterpreterOptionsCreate());
    TfLiteInterpreterOptionsSetErrorReporter(options.get(), log_error, &run_has_failed_);
    if (delegate_) TfLiteInterpreterOptionsAddDelegate(options.get(), delegate_.get());
    interpreter_.reset(TfLiteInterpreterCreate(model_.get(), options.get()));
    return interpreter_ != nullptr;
  };
  return create() || (std::exchange(delegate_, nullptr) && create());
}

void TFLiteExecutionEngine::unload() {
  laid_out_ = false;
  interpreter_.reset();
  delegate_.reset();
  model_.reset();
  bindings_.clear();
}

TfLiteTensor* TFLiteExecutionEngine::tensor_of(const Binding& binding) const {
  if (binding.is_input) return TfLiteInterpreterGetInputTensor(interpreter_.get(), binding.position);
  return const_cast<TfLiteTensor*>(TfLiteInterpreterGetOutputTensor(interpreter_.get(), binding.position));
}

void TFLiteExecutionEngine::index_tensors(const ITensorMetadata& metadata) {
  const TfLiteInterpreter* interpreter = interpreter_.get();
  for (int32_t position = 0; position < TfLiteInterpreterGetInputTensorCount(interpreter); ++position)
    index_tensor(TfLiteInterpreterGetInputTensorIndex(interpreter, position), true, position, metadata);
  for (int32_t position = 0; position < TfLiteInterpreterGetOutputTensorCount(interpreter); ++position)
    index_tensor(TfLiteInterpreterGetOutputTensorIndex(interpreter, position), false, position, metadata);
}

// A tensor that is both an input and an output is bound once.
void TFLiteExecutionEngine::index_tensor(int32_t index, bool is_input, int32_t position,
                                         const ITensorMetadata& metadata) {
  Binding binding{index, is_input, position, {}, nullptr};
  const std::string name = name_of(*tensor_of(binding));
  if (name.empty()) throw std::runtime_error("Unnamed tensors are not supported: " + std::to_string(index));
  binding.identifier = metadata.GetUniqueIdentifier(name);
  if (std::any_of(bindings_.begin(), bindings_.end(), [&](const Binding& other) { return other.index == index; }))
    ZELL_LOG(console, warning, "Duplicate tensor index: {} - {}", index, binding.identifier);
  else
    bindings_.push_back(std::move(binding));
}

bool TFLiteExecutionEngine::allocate_tensors(TensorMap& tensors) {
  try {
    for (Binding& binding : bindings_) create_user_backed_buffer(binding, tensors);
  } catch (const std::exception& error) {
    ZELL_LOG(console, error, "[tflite] Error allocating tensors: {}", error.what());
    return false;
  }
  return lay_out();
}

void TFLiteExecutionEngine::create_user_backed_buffer(Binding& binding, TensorMap& tensors) const {
  const TfLiteTensor& tensor = *tensor_of(binding);
  const auto existing = tensors.find(binding.identifier);
  if (existing != tensors.end()) {
    ZELL_LOG(console, debug, "[tflite] {} Already allocated! assign the same block of memory", binding.identifier);
    binding.buffer = existing->second;
  } else {
    ZELL_LOG(console, debug, "[tflite] Allocating tensor name: {}, unique identifier: {}", name_of(tensor),
             binding.identifier);
    binding.buffer = make_tensor(shape_of(tensor), element_type_of(tensor.type));
    tensors.emplace(binding.identifier, binding.buffer);
  }
  if (binding.buffer->tensor.byte_size() != tensor.bytes)
    throw std::runtime_error("Mismatch in tensor allocation size for tensor: " + name_of(tensor));
  bind(binding);
}

void TFLiteExecutionEngine::bind(const Binding& binding) const {
  TfLiteTensor& tensor = *tensor_of(binding);
  if (keeps_own_memory(tensor)) return;
  // A state is read while the network runs: its new value stays with the library and is copied after the run.
  const bool is_state = !binding.is_input && std::any_of(bindings_.begin(), bindings_.end(), [&](const Binding& other) {
    return other.is_input && other.buffer == binding.buffer;
  });
  if (is_state) return;
  tensor.allocation_type = kTfLiteCustom;
  tensor.data.raw = static_cast<char*>(binding.buffer->tensor.data);
}

void TFLiteExecutionEngine::resize_input(const Binding& binding, const std::vector<int32_t>& shape) {
  laid_out_ = false;
  if (!binding.is_input || TfLiteInterpreterResizeInputTensor(interpreter_.get(), binding.position, shape.data(),
                                                              static_cast<int32_t>(shape.size())) != kTfLiteOk)
    throw std::runtime_error("Could not resize input tensor " + binding.identifier);
}

// Lets the library plan its memory. False when a tensor no longer fits its buffer. Some operators, LSTM among them,
// then move their state inputs to memory of the library, so every tensor is bound again.
bool TFLiteExecutionEngine::lay_out() {
  laid_out_ = TfLiteInterpreterAllocateTensors(interpreter_.get()) == kTfLiteOk &&
              std::all_of(bindings_.begin(), bindings_.end(), [this](const Binding& binding) {
                const TfLiteTensor& tensor = *tensor_of(binding);
                return keeps_own_memory(tensor) || tensor.bytes == binding.buffer->tensor.byte_size();
              });
  if (laid_out_)
    for (const Binding& binding : bindings_) bind(binding);
  return laid_out_;
}

// A stage may pass one of its inputs on: an output that only the metadata knows, under the input's name.
void TFLiteExecutionEngine::index_passthrough_tensors(const ITensorMetadata& metadata, TensorMap& tensors) const {
  const auto inputs = metadata.GetTensorDescriptions(TensorDirection::Input);
  for (const TensorDescription& output : metadata.GetTensorDescriptions(TensorDirection::Output)) {
    const std::string output_key = make_unique_identifier(output);
    if (tensors.count(output_key)) continue;
    const auto input = std::find_if(inputs.begin(), inputs.end(),
                                    [&](const TensorDescription& candidate) { return candidate.name == output.name; });
    if (input == inputs.end()) {
      ZELL_LOG(console, warning, "[tflite] No passthrough tensor found for unallocated output tensor: {}", output_key);
      continue;
    }
    const std::string input_key = make_unique_identifier(*input);
    ZELL_LOG(console, debug, "[tflite] Indexing output {} to input {}", output_key, input_key);
    const auto shared = tensors.at(input_key);
    tensors.emplace(output_key, shared);
  }
}

bool TFLiteExecutionEngine::reshape_tensor(const std::string& identifier, const std::vector<int32_t>& shape,
                                           TensorMap& tensors) {
  if (!is_ready()) return false;
  const auto found = std::find_if(bindings_.begin(), bindings_.end(),
                                  [&](const Binding& binding) { return binding.identifier == identifier; });
  if (found == bindings_.end()) return false;
  if (shape_of(*tensor_of(*found)) == shape) return true;
  try {
    resize_input(*found, shape);
    const auto old = found->buffer;
    const auto replacement = make_tensor(shape, old->tensor.element_type);
    for (auto& [key, buffer] : tensors)
      if (buffer == old) buffer = replacement;
    return adopt_replaced_buffers();
  } catch (const std::exception& error) {
    ZELL_LOG(console, error, "Error reshaping tensor: {}", error.what());
    return false;
  }
}

// Takes over the buffers that this stage or another one has put into the map since the last run.
bool TFLiteExecutionEngine::adopt_replaced_buffers() {
  for (Binding& binding : bindings_) {
    const auto current = tensors_->find(binding.identifier);
    if (current == tensors_->end() || current->second == binding.buffer) continue;
    const Tensor& replacement = current->second->tensor;
    if (binding.is_input && replacement.shape != shape_of(*tensor_of(binding)))
      resize_input(binding, replacement.shape);
    if (replacement.byte_size() < tensor_of(binding)->bytes) return false;
    binding.buffer = current->second;
    bind(binding);
  }
  return laid_out_ || lay_out();
}

bool TFLiteExecutionEngine::fetch_moved_outputs() const {
  for (const Binding& binding : bindings_) {
    const TfLiteTensor& tensor = *tensor_of(binding);
    const Tensor& target = binding.buffer->tensor;
    if (binding.is_input || tensor.data.raw == target.data) continue;
    const size_t room = target.byte_size();
    if (tensor.bytes > room || !tensor.data.raw) return false;
    if (room == 0) continue;
    auto* bytes = static_cast<char*>(target.data);
    std::memcpy(bytes, tensor.data.raw, tensor.bytes);
    std::memset(bytes + tensor.bytes, 0, room - tensor.bytes);
  }
  return true;
}

bool TFLiteExecutionEngine::invoke() {
  if (!is_ready()) return false;
  try {
    if (!adopt_replaced_buffers()) return false;
  } catch (const std::exception& error) {
    ZELL_LOG(console, error, "Error reshaping tensor: {}", error.what());
    return false;
  }
  if (TfLiteInterpreterInvoke(interpreter_.get()) == kTfLiteOk && fetch_moved_outputs()) return true;
  run_has_failed_ = true;
  return false;
}

void TFLiteExecutionEngine::set_input_images(const std::vector<const uint8_t*>&) {
  throw std::runtime_error("Image Pointer Passthrough not supported with current Model Execution Engine.");
}

std::shared_ptr<ITensorMetadata> create_metadata(const std::vector<uint8_t>& file) {
  return std::make_shared<FileMetadata>(file, true);
}

}  // namespace zell::tflite
