// Who wants to be told about something.
#pragma once

#include <algorithm>
#include <vector>

namespace vek::net {

// Pointers to listeners in the order they were added, each at most once. It owns none: a listener is removed before it
// is destroyed.
template <class T>
class ListenerList {
 public:
  bool add(T* listener) {
    if (contains(listener)) return false;
    listeners_.push_back(listener);
    return true;
  }
  bool remove(T* listener) { return std::erase(listeners_, listener) > 0; }
  bool contains(T* listener) const { return std::ranges::find(listeners_, listener) != listeners_.end(); }
  const std::vector<T*>& all() const { return listeners_; }

 private:
  std::vector<T*> listeners_;
};

// Tells every listener, also after one has thrown; false when one did.
template <class T, class Call>
bool tellAll(const std::vector<T*>& listeners, Call call) {
  bool all_well = true;
  for (T* listener : listeners) {
    try {
      call(*listener);
    } catch (...) {
      all_well = false;
    }
  }
  return all_well;
}

}  // namespace vek::net
