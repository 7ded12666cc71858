// Whether the process was asked to end.
#pragma once

#include <atomic>
#include <stdexcept>

namespace zell {

// Set once, by a signal handler of the program. The program's end waits for work that is under way.
inline std::atomic<bool> exit_requested = false;
static_assert(std::atomic<bool>::is_always_lock_free);  // a signal handler may touch nothing else

// For loads that take many seconds, again and again.
inline void give_up_on_exit() {
  if (exit_requested) throw std::runtime_error("Loading was given up: the program ends");
}

}  // namespace zell
