/* What a model library of the tests consists of: this record, and what the model does. Both interface generations are
 * thin layers over it. Tests may replace the record in the library's file; see AotLibrary.h. */
#pragma once

#include <stddef.h>
#include <stdint.h>

#include "tracking/execution/aot/AOTInterface.h"

#ifdef __cplusplus
extern "C" {
#endif

enum { TEST_TENSORS = 12, TEST_DIMENSIONS = 4, TEST_WEIGHTS = 184, TEST_FIRST_INDEX = 3, TEST_FAILURE = 5 };
#define TEST_MODEL_MARK "test model here"

typedef struct TestTensor {
  char tensor_class[32];
  char format[32];
  int32_t kind;
  uint64_t dimension_count;
  int64_t dimensions[TEST_DIMENSIONS];
} TestTensor;

typedef struct TestModel {
  char mark[16];                                          /* by which the record is found in the file */
  TestTensor inputs[TEST_TENSORS], outputs[TEST_TENSORS]; /* up to the first without a class */
  int32_t version;                                        /* of the ABI or the API; 0: the right one */
  uint32_t capabilities;
  char failing_call[32]; /* fails with TEST_FAILURE */
  float weights[TEST_WEIGHTS];
} TestModel;

/* Both are what a library has of its own. Inputs that the server did not bind are null; outputs are zeroed. Returns a
 * status. */
extern TestModel test_model;
int32_t run_test_model(const void* const* inputs, void* const* outputs);

/* For the two generations. All but the first return a status, 0 for success. */
AOTDescriptionList describe_tensors(const TestTensor* tensors, AOTTensorDescription* descriptions);
int32_t make_state(void** state);
int32_t delete_state(void* state);
int32_t set_input(void* state, uint64_t index, int32_t kind, const void* data);
int32_t run(void* state);
int32_t get_output(void* state, uint64_t index, int32_t kind, void* data);
int32_t status_of(const char* call);

size_t element_count(const TestTensor* tensor);

#ifdef __cplusplus
}
#endif
