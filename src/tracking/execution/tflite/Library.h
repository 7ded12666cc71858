// What the headers of TensorFlow Lite's C library leave out: functions that it exports without declaring them.
#pragma once

#include <tensorflow/lite/c/c_api.h>

#include <cstdint>

extern "C" {
struct TfLiteXNNPackDelegateOptions {
  int32_t num_threads;
  uint32_t flags;
};
TfLiteXNNPackDelegateOptions TfLiteXNNPackDelegateOptionsDefault();
TfLiteDelegate* TfLiteXNNPackDelegateCreate(const TfLiteXNNPackDelegateOptions* options);
void TfLiteXNNPackDelegateDelete(TfLiteDelegate* delegate);
int32_t TfLiteInterpreterGetInputTensorIndex(const TfLiteInterpreter* interpreter, int32_t position);
int32_t TfLiteInterpreterGetOutputTensorIndex(const TfLiteInterpreter* interpreter, int32_t position);
}
