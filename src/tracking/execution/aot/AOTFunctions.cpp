#include "tracking/execution/aot/AOTFunctions.h"

#include <array>
#include <cstdarg>
#include <cstdio>
#include <vector>

#include "foundation/config/Config.h"
#include "foundation/log/Logger.h"
#include "foundation/paths/Directories.h"

namespace zell::aot {

namespace {

int32_t choose_thread_count(std::optional<int32_t> of_model) {
  ZELL_LOG(console, debug, "The thread count from the metadata is {}", of_model.value_or(-1));
  return Config(GetHandTrackerConfigPath()).Get("num_model_cpu_threads", of_model.value_or(2));
}

bool check_result(int32_t status, const char* name) {
  if (status != 0) ZELL_LOG(console, error, "AOTv2 {} failed with return code: {}", name, status);
  return status == 0;
}

// Model libraries report through it, from any thread.
extern "C" void logger_func(uint32_t severity, const char* format, ...) {
  using kestrover::log::Level;
  constexpr std::array levels = {Level::error, Level::warning, Level::info, Level::debug, Level::trace};
  const auto& logger = kestrover::log::console_logger();
  if (severity >= levels.size() || !logger->should_log(levels[severity])) return;

  char text[255];
  va_list arguments;
  va_start(arguments, format);
  const int result = std::vsnprintf(text, sizeof text, format, arguments);
  va_end(arguments);
  logger->log(levels[severity], {__FILE__, __func__, __LINE__},
              result >= 0 ? text
                          : fmt::format("Failed to parse log message with return code '{}', args may be missing: '{}'",
                                        result, format));
}

}  // namespace

bool AOTv1Functions::resolve(const AOTLibrary& library) {
  const auto find = [&library]<typename Function>(Function*& function, const char* name) {
    function = library.find_symbol<Function>(name);
    return function != nullptr;
  };
  return find(get_input_description_, "get_input_description") &&
         find(get_output_description_, "get_output_description") && find(init_model_state_, "init_model_state") &&
         find(set_float_input_, "set_float_input") && find(set_uint8_input_, "set_uint8_input") &&
         find(run_model_, "run_model") && find(get_float_output_, "get_float_output") &&
         find(get_uint8_output_, "get_uint8_output") && find(delete_model_state_, "delete_model_state");
}

void* AOTv1Functions::make_state(std::optional<int32_t> thread_count) const {
  const int32_t chosen = choose_thread_count(thread_count);
  ZELL_LOG(console, debug, "The thread count to initialize model state is {}", chosen);
  return init_model_state_(chosen);
}

void AOTv1Functions::set_input(void* state, uint64_t index, ElementType type, const void* data) const {
  if (type == ElementType::UInt8)
    set_uint8_input_(state, index, static_cast<const uint8_t*>(data), 0);
  else
    set_float_input_(state, index, static_cast<const float*>(data), 0);
}

void AOTv1Functions::get_output(void* state, uint64_t index, ElementType type, void* data) const {
  if (type == ElementType::UInt8)
    get_uint8_output_(state, index, static_cast<uint8_t*>(data));
  else
    get_float_output_(state, index, static_cast<float*>(data));
}

bool AOTv2Functions::resolve(const AOTLibrary& library) {
  const auto get_interface = library.find_symbol<decltype(GetAOTInterface)>("GetAOTInterface");
  if (!get_interface) {
    ZELL_LOG(console, error, "Could not get symbol 'GetAOTInterface' from AOTv2 model");
    return false;
  }
  const AOTInterface& given = interface_;
  return check_result(get_interface(&interface_), "GetAOTInterface") && given.initialize_model_state &&
         given.set_fp32_input && given.set_u8_input && given.run && given.get_fp32_output && given.get_u8_output &&
         given.delete_model_state && given.input_descriptions && given.output_descriptions && given.capabilities;
}

void* AOTv2Functions::make_state(std::optional<int32_t> thread_count) const {
  const uint32_t capabilities = interface_.capabilities();
  const AOTOption text{AOT_OPTION_TEXT, 0, ""};
  AOTOption threads{AOT_OPTION_THREAD_COUNT, 0, nullptr};
  std::vector<const AOTOption*> options;
  if (capabilities & AOT_TAKES_TEXT) options.push_back(&text);
  if (capabilities & AOT_TAKES_THREAD_COUNT) {
    const int32_t chosen = choose_thread_count(thread_count);
    ZELL_LOG(user, debug, "[aot] Setting XLA threads to {}", chosen);
    threads.thread_count = static_cast<uint16_t>(chosen);
    options.push_back(&threads);
  }
  const AOTInitParams parameters{logger_func, 3, 0, options.empty() ? nullptr : options.data(), options.size()};
  void* state = nullptr;
  check_result(interface_.initialize_model_state(&parameters, &state), "initialize_model_state");
  return state;
}

void AOTv2Functions::delete_state(void* state) const {
  check_result(interface_.delete_model_state(state), "delete_model_state");
}

void AOTv2Functions::set_input(void* state, uint64_t index, ElementType type, const void* data) const {
  if (type == ElementType::UInt8)
    check_result(interface_.set_u8_input(state, index, static_cast<const uint8_t*>(data), 0), "set_u8_input");
  else
    check_result(interface_.set_fp32_input(state, index, static_cast<const float*>(data), 0), "set_fp32_input");
}

void AOTv2Functions::get_output(void* state, uint64_t index, ElementType type, void* data) const {
  if (type == ElementType::UInt8)
    check_result(interface_.get_u8_output(state, index, static_cast<uint8_t*>(data)), "get_u8_output");
  else
    check_result(interface_.get_fp32_output(state, index, static_cast<float*>(data)), "get_fp32_output");
}

}  // namespace zell::aot
