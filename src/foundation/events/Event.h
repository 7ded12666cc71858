#pragma once

#include <cstdint>
#include <limits>

namespace zell {

// Whatever one thread hands to another through an EventQueue. Not changed after it was pushed.
class Event {
 public:
  virtual ~Event() = default;

  // Nanoseconds until nobody wants the event any more; the next push drops it when this is 0 or less.
  virtual int64_t remaining_lifetime() const { return std::numeric_limits<int64_t>::max(); }

 protected:
  Event() = default;
  Event(const Event&) = default;
  Event& operator=(const Event&) = default;
};

}  // namespace zell
