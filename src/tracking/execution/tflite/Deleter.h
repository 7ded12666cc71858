// Owners for the objects of TensorFlow Lite's C library, without its headers.
#pragma once

struct TfLiteDelegate;
struct TfLiteInterpreter;
struct TfLiteInterpreterOptions;
struct TfLiteModel;

namespace zell::tflite {

// For std::unique_ptr.
struct Deleter {
  void operator()(TfLiteModel* model) const;
  void operator()(TfLiteDelegate* delegate) const;
  void operator()(TfLiteInterpreter* interpreter) const;
  void operator()(TfLiteInterpreterOptions* options) const;
};

}  // namespace zell::tflite
