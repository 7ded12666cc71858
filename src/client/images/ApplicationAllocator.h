// Memory for images, from the application if it wants that.
#pragma once

#include <memory>

#include "ZellC.h"
#include "foundation/threads/Mutex.h"

namespace zell {

struct ReturnToApplication {
  void operator()(void* memory) const { deallocate(memory, state); }

  void (*deallocate)(void* memory, void* state) = nullptr;
  void* state = nullptr;
};
// Goes back where it came from, whatever the application has set since.
using ApplicationMemory = std::unique_ptr<void, ReturnToApplication>;

class ApplicationAllocator {
 public:
  ApplicationAllocator() { Set(nullptr); }

  // Null, or a record without both functions, brings back the library's own memory.
  void Set(const ZellAllocator* allocator);
  // Empty when there is no memory. The application's function runs under the lock.
  ApplicationMemory Allocate(uint32_t size, eZellAllocatorType type);

 private:
  Mutex mutex_;
  ZellAllocator allocator_ ZELL_GUARDED_BY(mutex_);
};

}  // namespace zell
