// Runs one stage of a model.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "tracking/execution/Tensor.h"

namespace zell {

// An engine reads its inputs from, and writes its outputs to, the buffers of its evaluator's tensor map. One thread at
// a time uses an engine and its map.
class ExecutionEngine {
 public:
  virtual ~ExecutionEngine() = default;

  // Gives an input tensor a new shape; true when it has that shape afterwards.
  virtual bool reshape_tensor(const std::string& identifier, const std::vector<int32_t>& shape, TensorMap& tensors) = 0;
  virtual bool reserved_query() const { return false; }
  virtual bool is_ready() const = 0;
  // One run on the present contents of the inputs. After false the outputs mean nothing.
  virtual bool invoke() = 0;
  // Hands over the camera images in place of copying them into a tensor.
  virtual void set_input_images(const std::vector<const uint8_t*>& images) = 0;
  // Below 2 the evaluator copies the camera images into the input tensor; from 2 on it calls set_input_images.
  virtual uint8_t input_image_mode() const = 0;
};

}  // namespace zell
