/*
 * Builds a TensorFlow Lite model in memory, operator by operator, and packs it into the bytes of a
 * file. A Tensor is an index into the tensors of the graph being written, so it has no meaning in
 * another graph or writer. Operators are made by add_operator, which creates the output tensor and
 * returns it for use in later calls. They run in the order they were added, so inputs have to be
 * made first. finish comes last, as it sets the outputs.
 */
#include "tests/models/TfliteWriter.h"

#include <memory>
#include <utility>

namespace test_models {

using format::BuiltinOperator;

namespace {

template <typename Table>
format::BuiltinOptionsUnion options(Table table) {
  format::BuiltinOptionsUnion made;
  made.Set(std::move(table));
  return made;
}

}  // namespace

TfliteWriter::TfliteWriter() {
  model_.version = 3;
  model_.subgraphs.push_back(std::make_unique<format::SubGraphT>());
  // Tensors name their buffer by index and 0 means no data. add_tensor leaves the index at 0 when
  // there are no values, so this one has to come first.
  model_.buffers.push_back(std::make_unique<format::BufferT>());  // the empty one of all tensors but constants
}

TfliteWriter::Tensor TfliteWriter::add_tensor(const std::string& name, const Shape& shape, TensorType type,
                                              const void* data, size_t size) {
  auto tensor = std::make_unique<format::TensorT>();
  tensor->name = name;
  tensor->shape = shape;
  tensor->type = type;
  if (size > 0) {
    tensor->buffer = static_cast<uint32_t>(model_.buffers.size());
    model_.buffers.push_back(std::make_unique<format::BufferT>());
    const auto* bytes = static_cast<const uint8_t*>(data);
    model_.buffers.back()->data.assign(bytes, bytes + size);
  }
  graph().tensors.push_back(std::move(tensor));
  return static_cast<Tensor>(graph().tensors.size() - 1);
}

TfliteWriter::Tensor TfliteWriter::add_operator(BuiltinOperator code, const std::vector<Tensor>& inputs,
                                                const std::string& name, const Shape& shape, TensorType type,
                                                format::BuiltinOptionsUnion options) {
  auto kind = std::make_unique<format::OperatorCodeT>();
  // The schema holds the code twice, as a byte for older readers and in full. Operators don't
  // share entries, even when the same kind is listed already.
  kind->deprecated_builtin_code = static_cast<int8_t>(code);
  kind->builtin_code = code;
  model_.operator_codes.push_back(std::move(kind));

  auto made = std::make_unique<format::OperatorT>();
  made->opcode_index = static_cast<uint32_t>(model_.operator_codes.size() - 1);
  made->inputs = inputs;
  made->outputs = {add_tensor(name, shape, type, nullptr, 0)};
  made->builtin_options = std::move(options);
  graph().operators.push_back(std::move(made));
  return graph().operators.back()->outputs[0];
}

TfliteWriter::Tensor TfliteWriter::input(const std::string& name, const Shape& shape, TensorType type) {
  graph().inputs.push_back(add_tensor(name, shape, type, nullptr, 0));
  return graph().inputs.back();
}

TfliteWriter::Tensor TfliteWriter::constant(const Shape& shape, const std::vector<float>& values) {
  return add_tensor("constant", shape, TensorType::FLOAT32, values.data(), values.size() * sizeof values[0]);
}

TfliteWriter::Tensor TfliteWriter::constant(const Shape& shape, const std::vector<int32_t>& values) {
  return add_tensor("constant", shape, TensorType::INT32, values.data(), values.size() * sizeof values[0]);
}

TfliteWriter::Tensor TfliteWriter::add(const std::string& name, const Shape& shape, Tensor a, Tensor b,
                                       Activation activation) {
  const TensorType type = graph().tensors[a]->type;
  format::AddOptionsT fused;
  fused.fused_activation_function = activation;
  return add_operator(BuiltinOperator::ADD, {a, b}, name, shape, type, options(fused));
}

// The result is recorded with the shape of a, so b needs that shape or one that broadcasts to it.
// The same goes for divide and maximum.
TfliteWriter::Tensor TfliteWriter::multiply(const std::string& name, Tensor a, Tensor b) {
  return add_operator(BuiltinOperator::MUL, {a, b}, name, shape_of(a), TensorType::FLOAT32, {});
}

TfliteWriter::Tensor TfliteWriter::divide(const std::string& name, Tensor a, Tensor b) {
  return add_operator(BuiltinOperator::DIV, {a, b}, name, shape_of(a), TensorType::FLOAT32, {});
}

TfliteWriter::Tensor TfliteWriter::maximum(const std::string& name, Tensor a, Tensor b) {
  return add_operator(BuiltinOperator::MAXIMUM, {a, b}, name, shape_of(a), TensorType::FLOAT32, {});
}

TfliteWriter::Tensor TfliteWriter::mean(const std::string& name, const Shape& shape, Tensor a,
                                        const std::vector<int32_t>& dimensions) {
  // The default options drop the averaged dimensions, so the given shape has to lack them: {1, 6,
  // 64, 64} averaged over 2 and 3 is {1, 6}.
  const Tensor axes = constant({static_cast<int32_t>(dimensions.size())}, dimensions);
  return add_operator(BuiltinOperator::MEAN, {a, axes}, name, shape, TensorType::FLOAT32,
                      options(format::ReducerOptionsT()));
}

TfliteWriter::Tensor TfliteWriter::concatenate(const std::string& name, const std::vector<Tensor>& parts) {
  int32_t width = 0;
  // Parts are single rows, {1, n}, whose widths add up.
  for (const Tensor part : parts) width += shape_of(part).at(1);
  format::ConcatenationOptionsT along_rows;
  along_rows.axis = 1;
  return add_operator(BuiltinOperator::CONCATENATION, parts, name, {1, width}, TensorType::FLOAT32,
                      options(along_rows));
}

TfliteWriter::Tensor TfliteWriter::fully_connected(const std::string& name, Tensor a, const Weights& weights,
                                                   const std::vector<float>& bias, Activation activation) {
  // Output i is the sum of weights[i][j] * a[j], plus bias[i], put through the activation. Rows
  // have to be as long as a is wide, with one bias per row. An empty list of weights makes at(0)
  // throw.
  const auto rows = static_cast<int32_t>(weights.size()), columns = static_cast<int32_t>(weights.at(0).size());
  std::vector<float> flat;
  for (const auto& row : weights) flat.insert(flat.end(), row.begin(), row.end());
  const std::vector<Tensor> inputs = {a, constant({rows, columns}, flat), constant({rows}, bias)};
  format::FullyConnectedOptionsT fused;
  fused.fused_activation_function = activation;
  return add_operator(BuiltinOperator::FULLY_CONNECTED, inputs, name, {1, rows}, TensorType::FLOAT32, options(fused));
}

// The shape is the one recorded in the file, while new_shape is read when the graph runs and may
// be computed there.
TfliteWriter::Tensor TfliteWriter::reshape(const std::string& name, const Shape& shape, Tensor a, Tensor new_shape) {
  const TensorType type = graph().tensors[a]->type;
  return add_operator(BuiltinOperator::RESHAPE, {a, new_shape}, name, shape, type, {});
}

TfliteWriter::Tensor TfliteWriter::cast(const std::string& name, Tensor a, TensorType type) {
  return add_operator(BuiltinOperator::CAST, {a}, name, shape_of(a), type, {});
}

TfliteWriter::Tensor TfliteWriter::lstm(const std::string& name, Tensor a, Tensor activations, Tensor state) {
  // Input and last activations are joined into one row. The weights serve three gates and the
  // candidate values together, hence 4 * width rows: an input of 4 and a state of 8 need 32 x 12.
  const int32_t width = shape_of(state).at(1), inputs = shape_of(a).at(1) + width;
  const Tensor weights = constant({4 * width, inputs}, std::vector<float>(4 * width * inputs, 0.1f));
  const Tensor bias = constant({4 * width}, std::vector<float>(4 * width));
  format::LstmOptionsT basic;
  basic.fused_activation_function = Activation::TANH;
  basic.kernel_type = format::LstmKernel::BASIC;
  const Tensor result = add_operator(BuiltinOperator::LSTM, {a, activations, weights, bias, state}, name, {1, width},
                                     TensorType::FLOAT32, options(basic));
  // The basic kernel has four outputs in a fixed order: the activations, which add_operator has
  // made, the new state and two scratch tensors.
  for (const Shape& shape : {Shape{1, width}, Shape{1, inputs}, Shape{1, 4 * width}})
    graph().operators.back()->outputs.push_back(add_tensor("", shape, TensorType::FLOAT32, nullptr, 0));
  return result;
}

int32_t TfliteWriter::write_graph(const std::function<Tensor()>& write) {
  // The count of graphs before the new one is added is its index. Restoring the caller's index
  // afterwards lets branches nest.
  const size_t caller = std::exchange(current_graph_, model_.subgraphs.size());
  model_.subgraphs.push_back(std::make_unique<format::SubGraphT>());
  graph().outputs = {write()};
  return static_cast<int32_t>(std::exchange(current_graph_, caller));
}

TfliteWriter::Tensor TfliteWriter::either(const std::string& name, Tensor condition, Tensor a,
                                          const std::function<Tensor()>& when_true,
                                          const std::function<Tensor()>& when_false) {
  format::IfOptionsT branches;
  // Both branches are written before the operator, which needs their indices. They receive a when
  // they run, so they have to declare it through input and can't use tensors of the outer graph.
  branches.then_subgraph_index = write_graph(when_true);
  branches.else_subgraph_index = write_graph(when_false);
  return add_operator(BuiltinOperator::IF, {condition, a}, name, shape_of(a), TensorType::FLOAT32, options(branches));
}

std::vector<uint8_t> TfliteWriter::finish(const std::vector<Tensor>& outputs) {
  graph().outputs = outputs;
  flatbuffers::FlatBufferBuilder builder;
  format::FinishModelBuffer(builder, format::Model::Pack(builder, &model_));
  // The bytes are copied, since the builder frees its buffer on return.
  return {builder.GetBufferPointer(), builder.GetBufferPointer() + builder.GetSize()};
}

}  // namespace test_models
