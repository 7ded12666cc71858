#pragma once

#include "foundation/system/UIThreadRegistry.h"

// For code that wants a main thread but asks nothing of it.
struct StubRegistry : zell::UIThreadRegistry {
  uint32_t RegisterCallback(const std::function<void()>&) override { return 0; }
  void UnregisterCallback(uint32_t) override {}
};
