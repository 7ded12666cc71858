/*
 * Offers the shared test model through plain exported functions. The setters and getters return
 * nothing, so a refused index or kind goes unreported here; only init_model_state, by a null
 * state, and run_model show a failure.
 */
#include "tests/models/aot/TestModel.h"

static AOTTensorDescription inputs[TEST_TENSORS], outputs[TEST_TENSORS];

int32_t get_abi_version(void) {
  return test_model.version ? test_model.version : 2;
}
AOTDescriptionList get_input_description(void) {
  return describe_tensors(test_model.inputs, inputs);
}
AOTDescriptionList get_output_description(void) {
  return describe_tensors(test_model.outputs, outputs);
}

void* init_model_state(int32_t thread_count) {
  (void)thread_count;
  void* state = NULL;
  /* A scripted failure skips the allocation, and the caller gets null just as when memory runs
     out. */
  if (!status_of("init_model_state")) make_state(&state);
  return state;
}

void set_float_input(void* state, uint64_t index, const float* data, int32_t zero) {
  /* With the zero flag the slot stays as it was: null, if nothing was bound before. */
  if (!zero) set_input(state, index, AOT_FLOAT32, data);
}

void set_uint8_input(void* state, uint64_t index, const uint8_t* data, int32_t zero) {
  if (!zero) set_input(state, index, AOT_UINT8, data);
}

int32_t run_model(void* state) {
  /* Turns the status round: 1 for success, 0 for a failure of any kind. */
  return run(state) == 0;
}
void get_float_output(void* state, uint64_t index, float* data) {
  get_output(state, index, AOT_FLOAT32, data);
}
void get_uint8_output(void* state, uint64_t index, uint8_t* data) {
  get_output(state, index, AOT_UINT8, data);
}
void delete_model_state(void* state) {
  delete_state(state);
}
