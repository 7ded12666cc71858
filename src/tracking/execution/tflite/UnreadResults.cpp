#include "tracking/execution/tflite/UnreadResults.h"

#include <tensorflow/lite/c/common.h>

#include <algorithm>
#include <memory>
#include <set>
#include <utility>
#include <vector>

#include "tracking/execution/tflite/Deleter.h"
#include "tracking/execution/tflite/Library.h"

namespace zell::tflite {

namespace {

// Tensors by their number.
struct MainGraph {
  bool seen = false;
  std::set<int> read;
  std::vector<std::vector<int>> results;  // of each operator that has any
};

// The library shows a model's operators only to delegates. This one looks and takes none of them. It is called for the
// main graph first, then for the branches and loop bodies, which number their tensors on their own.
TfLiteStatus look_at_graph(TfLiteContext* context, TfLiteDelegate* delegate) {
  auto& graph = *static_cast<MainGraph*>(delegate->data_);
  if (std::exchange(graph.seen, true)) return kTfLiteOk;
  TfLiteIntArray* plan = nullptr;
  if (context->GetExecutionPlan(context, &plan) != kTfLiteOk) return kTfLiteError;
  for (int step = 0; step < plan->size; ++step) {
    TfLiteNode* node = nullptr;
    TfLiteRegistration* registration = nullptr;
    if (context->GetNodeAndRegistration(context, plan->data[step], &node, &registration) != kTfLiteOk)
      return kTfLiteError;
    const TfLiteIntArray &inputs = *node->inputs, &outputs = *node->outputs;
    graph.read.insert(inputs.data, inputs.data + inputs.size);
    if (outputs.size > 0) graph.results.emplace_back(outputs.data, outputs.data + outputs.size);
  }
  return kTfLiteOk;
}

}  // namespace

bool has_unread_results(const TfLiteModel* model) {
  MainGraph graph;
  TfLiteDelegate observer = TfLiteDelegateCreate();
  observer.data_ = &graph;
  observer.Prepare = look_at_graph;
  observer.flags = kTfLiteDelegateFlagsAllowDynamicTensors;
  const std::unique_ptr<TfLiteInterpreterOptions, Deleter> options(TfLiteInterpreterOptionsCreate());
  TfLiteInterpreterOptionsAddDelegate(options.get(), &observer);
  const std::unique_ptr<TfLiteInterpreter, Deleter> interpreter(TfLiteInterpreterCreate(model, options.get()));
  if (!interpreter) return true;

  for (int32_t output = 0; output < TfLiteInterpreterGetOutputTensorCount(interpreter.get()); ++output)
    graph.read.insert(TfLiteInterpreterGetOutputTensorIndex(interpreter.get(), output));
  // XNNPACK takes only operators with one result, so one that is read in part is not its business.
  return std::any_of(graph.results.begin(), graph.results.end(), [&](const std::vector<int>& results) {
    return std::none_of(results.begin(), results.end(), [&](int result) { return graph.read.contains(result); });
  });
}

}  // namespace zell::tflite
