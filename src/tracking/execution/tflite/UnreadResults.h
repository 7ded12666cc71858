#pragma once

struct TfLiteModel;

namespace zell::tflite {

// Whether the main graph has an operator whose results nobody reads. XNNPACK gives them no memory and writes to it all
// the same; the library's own operators can run such a model. Also true when the library can't tell.
bool has_unread_results(const TfLiteModel* model);

}  // namespace zell::tflite
