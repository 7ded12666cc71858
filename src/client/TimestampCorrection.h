// Turns the server's times into those of this machine's library clock.
#pragma once

#include <cstdint>

namespace zell {

class TimestampCorrection {
 public:
  // Two readings of the same moment, in microseconds.
  void Update(int64_t local_time, int64_t server_time);
  int64_t Apply(int64_t server_time) const;
};

}  // namespace zell
