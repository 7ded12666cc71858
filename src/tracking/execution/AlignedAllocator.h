#pragma once

#include <cstddef>
#include <cstdlib>
#include <new>

namespace zell {

// Memory as the inference libraries want it: aligned to 64 bytes, with room behind the end, since their vector code
// may read slightly past a buffer.
template <typename T>
struct AlignedAllocator {
  using value_type = T;
  static constexpr size_t alignment = 64;
  static constexpr size_t slack = 16;

  AlignedAllocator() = default;
  template <typename U>
  AlignedAllocator(const AlignedAllocator<U>&) {}

  T* allocate(size_t count) {
    if (count > (static_cast<size_t>(-1) - slack) / sizeof(T)) throw std::bad_alloc();
    void* memory = nullptr;
    if (posix_memalign(&memory, alignment, count * sizeof(T) + slack) != 0) throw std::bad_alloc();
    return static_cast<T*>(memory);
  }
  void deallocate(T* memory, size_t) { std::free(memory); }

  friend bool operator==(const AlignedAllocator&, const AlignedAllocator&) { return true; }
  friend bool operator!=(const AlignedAllocator&, const AlignedAllocator&) { return false; }
};

}  // namespace zell
