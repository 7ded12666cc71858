// What the engine adds to a run of a compiled model library, for a hand model with images of 8 x 8 pixels, so small
// that the model itself takes next to no time.
#include "tracking/execution/aot/AOTExecutionEngine.h"

#include <benchmark/benchmark.h>

#include "tests/models/HandModel.h"

namespace {

using namespace zell::aot;

std::vector<uint8_t> hand_library() {
  test_models::HandModel model;
  model.width = model.height = 8;
  model.aot_generation = 2;
  return model.files().at("stage0.so");
}

// The floor for engine_invoke: the same library, called through its own functions with nothing
// between. One iteration is one run plus the fetch of its outputs.
void baseline_the_librarys_functions(benchmark::State& state) {
  AOTLibrary library;
  AOTv2Functions functions;
  // The return matters as much as the error: without it the loop would call functions that were
  // not resolved.
  if (!library.load_from_data(hand_library()) || !functions.resolve(library)) return state.SkipWithError("no library");
  void* model = functions.make_state(1);
  zell::TensorMap tensors;
  std::vector<StageTensor> inputs, outputs;
  const auto [input_count, input_items] = functions.inputs();
  for (uint64_t i = 0; i < input_count; ++i) inputs.emplace_back(input_items[i], zell::TensorDirection::Input, tensors);
  const auto [output_count, output_items] = functions.outputs();
  for (uint64_t i = 0; i < output_count; ++i)
    outputs.emplace_back(output_items[i], zell::TensorDirection::Output, tensors);
  // Inputs are set once, before the timed loop, so that their cost stays out of the result; the
  // outputs are fetched in it.
  for (const auto& input : inputs) functions.set_input(model, input.index(), input.type(), input.data());
  for (auto _ : state) {
    benchmark::DoNotOptimize(functions.run(model));
    for (const auto& output : outputs) functions.get_output(model, output.index(), output.type(), output.data());
  }
  functions.delete_state(model);
}
BENCHMARK(baseline_the_librarys_functions);

// Creating the engine stays outside the loop, so only invoke() is timed, to be set against the
// baseline.
void engine_invoke(benchmark::State& state) {
  zell::TensorMap tensors;
  const auto engine = create_execution_engine(hand_library(), tensors, {}, 1);
  for (auto _ : state)
    if (!engine->invoke()) state.SkipWithError("The run failed");
}
BENCHMARK(engine_invoke);

}  // namespace
