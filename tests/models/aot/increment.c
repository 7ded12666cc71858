/* Output N is input N, every element one higher. An input that nobody bound counts as 7. */
#include "tests/models/aot/TestModel.h"

TestModel test_model = {.mark = TEST_MODEL_MARK};

int32_t run_test_model(const void* const* inputs, void* const* outputs) {
  for (int i = 0; i < TEST_TENSORS && test_model.outputs[i].tensor_class[0]; ++i) {
    const TestTensor *input = &test_model.inputs[i], *output = &test_model.outputs[i];
    /* Where the output is larger than the input, the elements beyond it keep the zero that run
       gave them. */
    const size_t available = element_count(input);
    for (size_t element = 0; element < element_count(output) && element < available; ++element) {
      /* An unbound input keeps this value, so its output shows 8. Values pass through a float, so
         input and output may differ in kind. */
      float value = 7;
      if (inputs[i] && input->kind == AOT_FLOAT32) value = ((const float*)inputs[i])[element];
      if (inputs[i] && input->kind == AOT_UINT8) value = ((const uint8_t*)inputs[i])[element];
      if (output->kind == AOT_FLOAT32) ((float*)outputs[i])[element] = value + 1;
      if (output->kind == AOT_UINT8) ((uint8_t*)outputs[i])[element] = (uint8_t)(value + 1);
    }
  }
  /* Asked last, so a scripted failure comes with the outputs already computed. */
  return status_of("run");
}
