// Runs the stages of a model that are TensorFlow Lite files.
#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "tracking/execution/ExecutionEngine.h"
#include "tracking/execution/ITensorMetadata.h"
#include "tracking/execution/tflite/Deleter.h"

struct TfLiteTensor;

namespace zell::tflite {

// The network reads and writes the buffers of the evaluator's tensor map in place. TensorFlow Lite never checks their
// sizes, so the engine does, each time the library lays out its tensors anew.
class TFLiteExecutionEngine : public ExecutionEngine {
 public:
  // The map must outlive the engine. Null when the model can't be loaded; a model whose tensors can't be told apart
  // throws std::runtime_error.
  static std::shared_ptr<TFLiteExecutionEngine> create(const std::vector<uint8_t>& model,
                                                       const std::shared_ptr<ITensorMetadata>& metadata,
                                                       TensorMap& tensors);

  bool reshape_tensor(const std::string& identifier, const std::vector<int32_t>& shape, TensorMap& tensors) override;
  bool is_ready() const override { return model_ && interpreter_; }
  bool invoke() override;
  [[noreturn]] void set_input_images(const std::vector<const uint8_t*>& images) override;
  uint8_t input_image_mode() const override { return 1; }

 private:
  // One input or output of the network and the buffer it works on.
  struct Binding {
    int32_t index;  // of the tensor in the network
    bool is_input;
    int32_t position;  // among the inputs or the outputs
    std::string identifier;
    std::shared_ptr<OwningTensor> buffer;
  };

  bool load_graph(const std::vector<uint8_t>& model, const ITensorMetadata& metadata, TensorMap& tensors);
  bool create_interpreter();
  void unload();

  void index_tensors(const ITensorMetadata& metadata);
  void index_tensor(int32_t index, bool is_input, int32_t position, const ITensorMetadata& metadata);
  void index_passthrough_tensors(const ITensorMetadata& metadata, TensorMap& tensors) const;

  bool allocate_tensors(TensorMap& tensors);
  void create_user_backed_buffer(Binding& binding, TensorMap& tensors) const;
  void bind(const Binding& binding) const;
  void resize_input(const Binding& binding, const std::vector<int32_t>& shape);
  bool lay_out();
  bool adopt_replaced_buffers();
  bool fetch_moved_outputs() const;

  TfLiteTensor* tensor_of(const Binding& binding) const;

  bool run_has_failed_ = false;  // read by log_error as long as the interpreter lives

  // In this order, since each reads the one before it.
  std::vector<uint8_t> model_data_;
  std::unique_ptr<TfLiteModel, Deleter> model_;
  std::unique_ptr<TfLiteDelegate, Deleter> delegate_;
  std::unique_ptr<TfLiteInterpreter, Deleter> interpreter_;

  std::vector<Binding> bindings_;
  const TensorMap* tensors_ = nullptr;  // the evaluator's
  bool laid_out_ = false;               // every buffer holds its tensor; without that a run could write past one
};

// The metadata of a stage of this kind, from its metadata file.
std::shared_ptr<ITensorMetadata> create_metadata(const std::vector<uint8_t>& file);

}  // namespace zell::tflite
