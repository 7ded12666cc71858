/*
 * Puts the shared test model behind a table of functions, which GetAOTInterface fills in.
 * initialize_model_state checks its parameters and echoes the options through the log callback, so
 * that a test can see what arrived. The run, output and delete calls pass on the status of the
 * shared layer, while the input setters first refuse the zero flag.
 */
#include "tests/models/aot/TestModel.h"

/* The lists handed out point into these arrays, which therefore live as long as the library. */
static AOTTensorDescription inputs[TEST_TENSORS], outputs[TEST_TENSORS];

static AOTDescriptionList input_descriptions(void) {
  return describe_tensors(test_model.inputs, inputs);
}
static AOTDescriptionList output_descriptions(void) {
  return describe_tensors(test_model.outputs, outputs);
}
static uint32_t capabilities(void) {
  return test_model.capabilities;
}

/* Reports what it was given, and a line that is too long for the log. */
static int32_t initialize_model_state(const AOTInitParams* parameters, void** state) {
  /* The negations compare truth values: options and count must be both present or both absent. A
     null pointer with count 2 fails, and so does a pointer with count 0. */
  if (!parameters->options != !parameters->option_count || parameters->three != 3 || parameters->zero)
    return TEST_FAILURE;
  for (uint64_t i = 0; i < parameters->option_count; ++i) {
    const AOTOption* option = parameters->options[i];
    if (option->kind == AOT_OPTION_THREAD_COUNT)
      parameters->log_callback(AOT_LOG_INFO, "%u threads", (unsigned)option->thread_count);
    else
      parameters->log_callback(AOT_LOG_INFO, "option %d '%s'", (int)option->kind, option->text);
  }
  /* Nonzero capabilities also turn on the awkward log lines: a zero padded to 300 digits, and a
     severity one past the last. */
  if (test_model.capabilities) {
    parameters->log_callback(AOT_LOG_WARNING, "%0300d", 0);
    parameters->log_callback(AOT_LOG_TRACE + 1, "no such severity");
  }
  /* Asked only after the logging, so a scripted failure still leaves its log lines, and no state
     is made. */
  const int32_t status = status_of("initialize_model_state");
  return status ? status : make_state(state);
}

static int32_t set_fp32_input(void* state, uint64_t index, const float* data, int32_t zero) {
  return zero ? TEST_FAILURE : set_input(state, index, AOT_FLOAT32, data);
}

static int32_t set_u8_input(void* state, uint64_t index, const uint8_t* data, int32_t zero) {
  /* This setter alone can be made to fail by name, which lets a test break one input and leave the
     float ones working. */
  const int32_t status = status_of("set_u8_input");
  return zero || status ? TEST_FAILURE : set_input(state, index, AOT_UINT8, data);
}

static int32_t get_fp32_output(void* state, uint64_t index, float* data) {
  return get_output(state, index, AOT_FLOAT32, data);
}

static int32_t get_u8_output(void* state, uint64_t index, uint8_t* data) {
  return get_output(state, index, AOT_UINT8, data);
}

int32_t GetAOTAPIVersion(void) {
  return test_model.version ? test_model.version : 3;
}

int32_t GetAOTInterface(AOTInterface* functions) {
  *functions = (AOTInterface){NULL,         initialize_model_state, set_fp32_input,      set_u8_input,
                              run,          get_fp32_output,        get_u8_output,       NULL,
                              delete_state, input_descriptions,     output_descriptions, capabilities};
  /* The table is filled in even when this returns a failure. */
  return status_of("GetAOTInterface");
}
