/*
 * Hands out image memory from the allocator last set and packs each block with the function and
 * state that free it, both read under one lock.
 */
#include "client/images/ApplicationAllocator.h"

#include <new>

namespace zell {

namespace {

// The nothrow form returns null instead of throwing, so a shortage shows as an empty result.
constexpr ZellAllocator library_memory{
    .allocate = [](uint32_t size, eZellAllocatorType, void*) -> void* { return new (std::nothrow) uint8_t[size]; },
    .deallocate = [](void* memory, void*) { delete[] static_cast<uint8_t*>(memory); },
    .state = nullptr};

}  // namespace

void ApplicationAllocator::Set(const ZellAllocator* allocator) {
  const MutexLock lock(mutex_);
  allocator_ = allocator && allocator->allocate && allocator->deallocate ? *allocator : library_memory;
}

ApplicationMemory ApplicationAllocator::Allocate(uint32_t size, eZellAllocatorType type) {
  const MutexLock lock(mutex_);
  void* const memory = allocator_.allocate(size, type, allocator_.state);
  return {memory, {allocator_.deallocate, allocator_.state}};
}

}  // namespace zell
