// Writes small TensorFlow Lite models for tests, operator by operator.
#pragma once

#include <cstdint>
#include <functional>
#include <string>
#include <vector>

#include "tflite_generated.h"

namespace test_models {

using format::Activation;
using format::TensorType;

// Tensors are numbers that the functions hand out. The shapes given for results must agree with the file's own input
// sizes; after a resized input the library works them out anew.
class TfliteWriter {
 public:
  using Tensor = int32_t;
  using Shape = std::vector<int32_t>;
  using Weights = std::vector<std::vector<float>>;

  TfliteWriter();

  Tensor input(const std::string& name, const Shape& shape, TensorType type = TensorType::FLOAT32);
  Tensor constant(const Shape& shape, const std::vector<float>& values);
  Tensor constant(const Shape& shape, const std::vector<int32_t>& values);

  // These work element by element; a tensor with a single element counts for all of the other one's.
  Tensor add(const std::string& name, const Shape& shape, Tensor a, Tensor b, Activation activation = Activation::NONE);
  Tensor multiply(const std::string& name, Tensor a, Tensor b);
  Tensor divide(const std::string& name, Tensor a, Tensor b);
  Tensor maximum(const std::string& name, Tensor a, Tensor b);
  // The mean over the given dimensions, which are dropped.
  Tensor mean(const std::string& name, const Shape& shape, Tensor a, const std::vector<int32_t>& dimensions);
  // The parts, of one row each, one behind the other.
  Tensor concatenate(const std::string& name, const std::vector<Tensor>& parts);
  // Each result is the sum of its row of weights times the inputs, plus its bias.
  Tensor fully_connected(const std::string& name, Tensor a, const Weights& weights, const std::vector<float>& bias,
                         Activation activation = Activation::NONE);
  // With a new shape that is no constant, the library finds out the size only while it runs.
  Tensor reshape(const std::string& name, const Shape& shape, Tensor a, Tensor new_shape);
  Tensor cast(const std::string& name, Tensor a, TensorType type);
  // The new activations of a recurrent cell whose weights are all 0.1. Its states are as wide as they are.
  Tensor lstm(const std::string& name, Tensor a, Tensor activations, Tensor state);
  // Runs one of two graphs on `a`. Each function writes one, inputs and constants included, and returns its result.
  Tensor either(const std::string& name, Tensor condition, Tensor a, const std::function<Tensor()>& when_true,
                const std::function<Tensor()>& when_false);

  // The file, with these tensors as outputs.
  std::vector<uint8_t> finish(const std::vector<Tensor>& outputs);

 private:
  format::SubGraphT& graph() { return *model_.subgraphs[current_graph_]; }
  int32_t write_graph(const std::function<Tensor()>& write);
  const Shape& shape_of(Tensor tensor) { return graph().tensors[tensor]->shape; }
  Tensor add_tensor(const std::string& name, const Shape& shape, TensorType type, const void* data, size_t size);
  Tensor add_operator(format::BuiltinOperator code, const std::vector<Tensor>& inputs, const std::string& name,
                      const Shape& shape, TensorType type, format::BuiltinOptionsUnion options);

  format::ModelT model_;
  size_t current_graph_ = 0;
};

}  // namespace test_models
