// The functions of a model library, in either generation, under one set of names.
#pragma once

#include <cstdint>
#include <optional>

#include "tracking/execution/Tensor.h"
#include "tracking/execution/aot/AOTInterface.h"
#include "tracking/execution/aot/AOTLoader.h"

// Both classes borrow the library that they were resolved in, and may be used only after `resolve` has returned true.
// Tensors are of type UInt8 or Float32. A thread count is what the model asks for; the settings may overrule it.
namespace zell::aot {

class AOTv1Functions {
 public:
  bool resolve(const AOTLibrary& library);

  void* make_state(std::optional<int32_t> thread_count) const;  // null when the library can't
  void delete_state(void* state) const { delete_model_state_(state); }
  AOTDescriptionList inputs() const { return get_input_description_(); }
  AOTDescriptionList outputs() const { return get_output_description_(); }
  void set_input(void* state, uint64_t index, ElementType type, const void* data) const;
  bool run(void* state) const { return run_model_(state) != 0; }
  void get_output(void* state, uint64_t index, ElementType type, void* data) const;

 private:
  decltype(get_input_description)* get_input_description_ = nullptr;
  decltype(get_output_description)* get_output_description_ = nullptr;
  decltype(init_model_state)* init_model_state_ = nullptr;
  decltype(set_float_input)* set_float_input_ = nullptr;
  decltype(set_uint8_input)* set_uint8_input_ = nullptr;
  decltype(run_model)* run_model_ = nullptr;
  decltype(get_float_output)* get_float_output_ = nullptr;
  decltype(get_uint8_output)* get_uint8_output_ = nullptr;
  decltype(delete_model_state)* delete_model_state_ = nullptr;
};

// Logs every call that fails, except runs.
class AOTv2Functions {
 public:
  bool resolve(const AOTLibrary& library);

  void* make_state(std::optional<int32_t> thread_count) const;
  void delete_state(void* state) const;
  AOTDescriptionList inputs() const { return interface_.input_descriptions(); }
  AOTDescriptionList outputs() const { return interface_.output_descriptions(); }
  void set_input(void* state, uint64_t index, ElementType type, const void* data) const;
  bool run(void* state) const { return interface_.run(state) == 0; }
  void get_output(void* state, uint64_t index, ElementType type, void* data) const;

 private:
  AOTInterface interface_{};
};

}  // namespace zell::aot
