// How much a log message matters.
#pragma once

#include <cstdint>

namespace kestrover::log {

enum class Level : int32_t { trace, debug, info, warning, error, critical, off, n_levels };

}  // namespace kestrover::log
