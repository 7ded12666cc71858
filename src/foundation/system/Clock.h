// The two clocks of the system: wall-clock microseconds on the wire, steady nanoseconds for measuring time inside.
#pragma once

#include <chrono>
#include <cstdint>

// Microseconds since the Unix epoch. Server, cameras and client library stamp what they exchange with it.
inline int64_t ZellClockNow() {
  using namespace std::chrono;
  return duration_cast<microseconds>(system_clock::now().time_since_epoch()).count();
}

namespace zell {

// Nanoseconds of the steady clock, for ages, rates and deadlines.
inline int64_t SteadyNanoseconds() {
  using namespace std::chrono;
  return duration_cast<nanoseconds>(steady_clock::now().time_since_epoch()).count();
}

}  // namespace zell
