// Lets any part of the server have code run on the main thread.
#pragma once

#include <cstdint>
#include <functional>

namespace zell {

// The main loop calls every registered callback once a turn, in the order of their ids, until it is unregistered. Any
// thread may register and unregister, except from within a callback. After UnregisterCallback the callback doesn't run.
class UIThreadRegistry {
 public:
  virtual ~UIThreadRegistry() = default;
  virtual uint32_t RegisterCallback(const std::function<void()>& callback) = 0;
  virtual void UnregisterCallback(uint32_t id) = 0;  // an unknown id is ignored
};

}  // namespace zell
