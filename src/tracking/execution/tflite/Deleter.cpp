#include "tracking/execution/tflite/Deleter.h"

#include "tracking/execution/tflite/Library.h"

namespace zell::tflite {

void Deleter::operator()(TfLiteModel* model) const {
  TfLiteModelDelete(model);
}
void Deleter::operator()(TfLiteDelegate* delegate) const {
  TfLiteXNNPackDelegateDelete(delegate);
}
void Deleter::operator()(TfLiteInterpreter* interpreter) const {
  TfLiteInterpreterDelete(interpreter);
}
void Deleter::operator()(TfLiteInterpreterOptions* options) const {
  TfLiteInterpreterOptionsDelete(options);
}

}  // namespace zell::tflite
