#pragma once

struct TfLiteModel;

namespace zell::tflite {

// The library trusts a model's operators to make sense and crashes when they don't.
enum class GraphCheck {
  Sound,
  // Some operator makes a tensor that nobody reads. XNNPACK gives it no memory and writes to it all the same; the
  // library's own operators can run such a model.
  HasUnreadResults,
  // Some operator reads a tensor without a value or writes over one that has it, or the model can't be loaded at all.
  Broken
};

GraphCheck check_graph(const TfLiteModel* model);

}  // namespace zell::tflite
