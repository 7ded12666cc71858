#include "tracking/execution/tflite/GraphCheck.h"

#include <tensorflow/lite/c/common.h>

#include <algorithm>
#include <memory>
#include <set>
#include <span>

#include "tracking/execution/tflite/Deleter.h"
#include "tracking/execution/tflite/Library.h"

namespace zell::tflite {

namespace {

// Tensors by their number.
struct TensorUse {
  std::set<int> made, read;
  std::set<int> awaited;  // without a value when they were first read, unless they are inputs of the model
  bool made_once = true;  // no operator writes over a constant, or over what another has made or read
};

// Null for a number beyond the tensors and for an operator's optional tensor that it was not given.
const TfLiteTensor* find_tensor(const TfLiteContext& context, int number) {
  return number < 0 || static_cast<size_t>(number) >= context.tensors_size ? nullptr : &context.tensors[number];
}

bool is_constant(const TfLiteTensor* tensor) {
  return tensor && tensor->allocation_type == kTfLiteMmapRo;
}

// An empty constant has no data in the file. The library's scratch tensors have no shape and are never a model's own.
bool needs_no_maker(const TfLiteTensor* tensor) {
  const bool is_empty = tensor && tensor->bytes == 0 && tensor->dims && tensor->dims->size > 0;
  return is_constant(tensor) || is_empty || (tensor && tensor->is_variable);
}

// The library shows a model's operators only to delegates. This one looks and takes none of them.
TfLiteStatus collect_use(TfLiteContext* context, TfLiteDelegate* delegate) {
  auto& use = *static_cast<TensorUse*>(delegate->data_);
  TfLiteIntArray* plan = nullptr;
  if (context->GetExecutionPlan(context, &plan) != kTfLiteOk) return kTfLiteError;
  for (int step = 0; step < plan->size; ++step) {
    TfLiteNode* node = nullptr;
    TfLiteRegistration* registration = nullptr;
    if (context->GetNodeAndRegistration(context, plan->data[step], &node, &registration) != kTfLiteOk)
      return kTfLiteError;
    for (const int tensor : std::span(node->inputs->data, node->inputs->size)) {
      if (tensor == kTfLiteOptionalTensor) continue;
      use.read.insert(tensor);
      if (!use.made.count(tensor) && !needs_no_maker(find_tensor(*context, tensor))) use.awaited.insert(tensor);
    }
    for (const int tensor : std::span(node->outputs->data, node->outputs->size)) {
      if (tensor == kTfLiteOptionalTensor) continue;
      const bool is_new = !use.read.count(tensor) && !is_constant(find_tensor(*context, tensor));
      use.made_once = use.made.insert(tensor).second && is_new && use.made_once;
    }
  }
  return kTfLiteOk;
}

}  // namespace

GraphCheck check_graph(const TfLiteModel* model) {
  TensorUse use;
  TfLiteDelegate observer = TfLiteDelegateCreate();
  observer.data_ = &use;
  observer.Prepare = collect_use;
  observer.flags = kTfLiteDelegateFlagsAllowDynamicTensors;
  const std::unique_ptr<TfLiteInterpreterOptions, Deleter> options(TfLiteInterpreterOptionsCreate());
  TfLiteInterpreterOptionsAddDelegate(options.get(), &observer);
  const std::unique_ptr<TfLiteInterpreter, Deleter> interpreter(TfLiteInterpreterCreate(model, options.get()));
  if (!interpreter) return GraphCheck::Broken;

  for (int32_t position = 0; position < TfLiteInterpreterGetInputTensorCount(interpreter.get()); ++position) {
    const int32_t input = TfLiteInterpreterGetInputTensorIndex(interpreter.get(), position);
    use.awaited.erase(input);
    use.made_once = use.made_once && !use.made.count(input);
  }
  if (!use.awaited.empty() || !use.made_once) return GraphCheck::Broken;
  for (int32_t output = 0; output < TfLiteInterpreterGetOutputTensorCount(interpreter.get()); ++output)
    use.read.insert(TfLiteInterpreterGetOutputTensorIndex(interpreter.get(), output));
  const bool all_read = std::includes(use.read.begin(), use.read.end(), use.made.begin(), use.made.end());
  return all_read ? GraphCheck::Sound : GraphCheck::HasUnreadResults;
}

}  // namespace zell::tflite
