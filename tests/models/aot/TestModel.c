/*
 * Keeps the state behind a test library's interface. make_state creates it, set_input notes where
 * an input lies, run allocates fresh outputs and passes both to run_test_model, get_output copies
 * a result out and delete_state frees the outputs with the state. Shapes and kinds come from the
 * global test_model. Inputs are not copied, so their memory must last until run returns, and
 * get_output needs a run before it.
 */
#include "tests/models/aot/TestModel.h"

#include <stdlib.h>
#include <string.h>

typedef struct State {
  const void* inputs[TEST_TENSORS];
  void* outputs[TEST_TENSORS];
} State;

size_t element_count(const TestTensor* tensor) {
  /* Starting at 1 makes a tensor without dimensions a single element; {2, 3} gives 6, and a
     dimension of 0 gives 0. */
  size_t count = 1;
  for (uint64_t i = 0; i < tensor->dimension_count; ++i) count *= (size_t)tensor->dimensions[i];
  return count;
}

static size_t byte_size(const TestTensor* tensor) {
  return element_count(tensor) * (tensor->kind == AOT_FLOAT32 ? sizeof(float) : 1);
}

AOTDescriptionList describe_tensors(const TestTensor* tensors, AOTTensorDescription* descriptions) {
  uint64_t count = 0;
  for (; count < TEST_TENSORS && tensors[count].tensor_class[0]; ++count) {
    const TestTensor* tensor = &tensors[count];
    /* Indices start at 3, so the first tensor is 3 and the second 4. Names and dimensions point
       into the record, which must outlive the list. */
    descriptions[count] = (AOTTensorDescription){TEST_FIRST_INDEX + count, tensor->tensor_class, tensor->format,
                                                 tensor->dimension_count,  tensor->dimensions,   tensor->kind};
  }
  return (AOTDescriptionList){count, descriptions};
}

int32_t status_of(const char* call) {
  return strcmp(call, test_model.failing_call) == 0 ? TEST_FAILURE : 0;
}

int32_t make_state(void** state) {
  *state = calloc(1, sizeof(State));
  return *state ? 0 : TEST_FAILURE;
}

int32_t delete_state(void* state) {
  for (int i = 0; i < TEST_TENSORS; ++i) free(((State*)state)->outputs[i]);
  free(state);
  return 0;
}

int32_t set_input(void* state, uint64_t index, int32_t kind, const void* data) {
  /* Unsigned on purpose: index 2 wraps to the largest number, so one comparison refuses indices on
     both sides of the range. */
  const uint64_t input = index - TEST_FIRST_INDEX;
  if (input >= TEST_TENSORS || test_model.inputs[input].kind != kind) return TEST_FAILURE;
  ((State*)state)->inputs[input] = data;
  return 0;
}

int32_t run(void* state) {
  State* model = state;
  for (int i = 0; i < TEST_TENSORS && test_model.outputs[i].tensor_class[0]; ++i) {
    /* Drops the result of an earlier run; before the first run this is null, which free ignores. */
    free(model->outputs[i]);
    /* The extra byte keeps the size above zero, as calloc may return null for an empty tensor and
       that would look like a failure. */
    model->outputs[i] = calloc(byte_size(&test_model.outputs[i]) + 1, 1);
    if (!model->outputs[i]) return TEST_FAILURE;
  }
  return run_test_model(model->inputs, model->outputs);
}

int32_t get_output(void* state, uint64_t index, int32_t kind, void* data) {
  State* model = state;
  const uint64_t output = index - TEST_FIRST_INDEX;
  if (output >= TEST_TENSORS || test_model.outputs[output].kind != kind) return TEST_FAILURE;
  const size_t size = byte_size(&test_model.outputs[output]);
  if (size) memcpy(data, model->outputs[output], size);
  return 0;
}
