/* The binary interface of model libraries: model stages that were compiled ahead of time into a shared library. Plain
 * C, in the platform's native layout; every type and number here is fixed by libraries that exist. A library speaks one
 * of two generations and exports its functions under the names below. */
#ifndef ZELL_AOT_INTERFACE_H
#define ZELL_AOT_INTERFACE_H

#include <stdint.h>

#ifdef __cplusplus
extern "C" {
#endif

enum { AOT_FLOAT32 = 0, AOT_UINT8 = 1 }; /* kinds of elements */

typedef struct AOTTensorDescription {
  uint64_t index; /* by which the functions below know the tensor */
  const char* tensor_class;
  const char* format;
  uint64_t dimension_count;
  const int64_t* dimensions; /* outermost first */
  int32_t kind;
} AOTTensorDescription;

/* The library owns the descriptions. Every call gives the same ones in the same order. */
typedef struct AOTDescriptionList {
  uint64_t count;
  const AOTTensorDescription* items;
} AOTDescriptionList;

/* In both generations the library keeps the addresses of its inputs and reads them with every run; an output is copied
 * into the buffer that is given for it. The last argument of the set functions is always 0. */

/* The first generation has the ABI versions 1 and 2, which do not differ here. */
int32_t get_abi_version(void);
AOTDescriptionList get_input_description(void);
AOTDescriptionList get_output_description(void);
void* init_model_state(int32_t thread_count); /* null: failed */
void set_float_input(void* state, uint64_t index, const float* data, int32_t zero);
void set_uint8_input(void* state, uint64_t index, const uint8_t* data, int32_t zero);
int32_t run_model(void* state); /* 0: failed */
void get_float_output(void* state, uint64_t index, float* data);
void get_uint8_output(void* state, uint64_t index, uint8_t* data);
void delete_model_state(void* state);

/* The second generation has the API version 3. Its functions return 0 when they succeed. */
enum { AOT_TAKES_THREAD_COUNT = 1 << 0, AOT_TAKES_TEXT = 1 << 2 };                   /* capabilities */
enum { AOT_OPTION_THREAD_COUNT = 1, AOT_OPTION_TEXT = 4 };                           /* kinds of options */
enum { AOT_LOG_ERROR, AOT_LOG_WARNING, AOT_LOG_INFO, AOT_LOG_DEBUG, AOT_LOG_TRACE }; /* severities */

typedef struct AOTOption {
  int32_t kind;
  uint16_t thread_count;
  const char* text;
} AOTOption;

/* Lives only as long as the call that takes it. */
typedef struct AOTInitParams {
  void (*log_callback)(uint32_t severity, const char* format, ...); /* as printf; from any thread */
  uint64_t three;
  uint64_t zero;
  const AOTOption* const* options; /* null without options */
  uint64_t option_count;
} AOTInitParams;

typedef struct AOTInterface {
  void (*unused0)(void);
  int32_t (*initialize_model_state)(const AOTInitParams* parameters, void** state);
  int32_t (*set_fp32_input)(void* state, uint64_t index, const float* data, int32_t zero);
  int32_t (*set_u8_input)(void* state, uint64_t index, const uint8_t* data, int32_t zero);
  int32_t (*run)(void* state);
  int32_t (*get_fp32_output)(void* state, uint64_t index, float* data);
  int32_t (*get_u8_output)(void* state, uint64_t index, uint8_t* data);
  void (*unused7)(void);
  int32_t (*delete_model_state)(void* state);
  AOTDescriptionList (*input_descriptions)(void);
  AOTDescriptionList (*output_descriptions)(void);
  uint32_t (*capabilities)(void);
} AOTInterface;

int32_t GetAOTAPIVersion(void);
int32_t GetAOTInterface(AOTInterface* functions);

#ifdef __cplusplus
}
static_assert(sizeof(AOTTensorDescription) == 48 && sizeof(AOTOption) == 16 && sizeof(AOTInitParams) == 40 &&
              sizeof(AOTInterface) == 96);
#endif

#endif
