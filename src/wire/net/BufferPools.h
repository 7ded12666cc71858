// Recycled memory for the frames of one connection.
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <vector>

#include "foundation/threads/Mutex.h"
#include "wire/net/DataView.h"
#include "wire/net/FrameHeader.h"

namespace vek::net {

class BufferPools;

// A block of memory for one frame. It goes back to its pool by itself and keeps the pools alive until then.
class PooledBuffer {
 public:
  PooledBuffer() = default;

  uint8_t* data() const { return block_.get(); }
  size_t capacity() const { return block_ ? block_.get_deleter().capacity : 0; }

  size_t size = 0;  // bytes in use, from data() on

 private:
  friend class BufferPools;
  struct Return {
    std::shared_ptr<BufferPools> pools;
    size_t capacity;
    void operator()(uint8_t* block) const;
  };
  PooledBuffer(uint8_t* block, Return back) : block_(block, std::move(back)) {}

  std::unique_ptr<uint8_t[], Return> block_;
};

// Blocks of one size. Memory is taken in chunks of several blocks and kept until the pool goes.
class BufferPool {
 public:
  BufferPool(size_t block_size, size_t blocks_per_chunk) : block_size_(block_size), chunk_blocks_(blocks_per_chunk) {}

  size_t blockSize() const { return block_size_; }
  uint8_t* take() ZELL_EXCLUDES(mutex_);  // filled with zeros; the block given back last comes first
  void giveBack(uint8_t* block) ZELL_EXCLUDES(mutex_);

 private:
  void add_chunk() ZELL_REQUIRES(mutex_);

  const size_t block_size_;
  const size_t chunk_blocks_;
  zell::Mutex mutex_;
  std::vector<std::unique_ptr<uint8_t[]>> chunks_ ZELL_GUARDED_BY(mutex_);
  // Has room for every block, so that giving one back cannot fail.
  std::vector<uint8_t*> free_ ZELL_GUARDED_BY(mutex_);
};

// The two pools of a connection; what is larger than their blocks comes from the heap. Any thread may use them.
class BufferPools : public std::enable_shared_from_this<BufferPools> {
 public:
  // At least `size` bytes. Heap buffers are not zeroed: an announced length costs memory only as its bytes arrive.
  PooledBuffer allocBuffer(size_t size);
  // The header and a copy of the payload.
  PooledBuffer makeFrameBuffer(const FrameHeader& header, const DataView& payload);
  // Moves the bytes in use to a buffer of at least `size` bytes; false when they don't fit in there.
  bool growBuffer(PooledBuffer& buffer, size_t size);

 private:
  friend class PooledBuffer;
  void release(uint8_t* block, size_t capacity);

  BufferPool small_{512, 15};
  BufferPool large_{16384, 3};
};

}  // namespace vek::net
