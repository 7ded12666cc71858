// Faults of models and settings that users get by with, but that a developer wants to see.
#pragma once

#include <cstdlib>
#include <stdexcept>

namespace zell {

// Throws when LIBVESK_DEV is set. Callers log the fault first and have a way to go on.
inline void fail_for_developers() {
  if (std::getenv("LIBVESK_DEV")) throw std::runtime_error("Tracking pipeline failure");
}

}  // namespace zell
