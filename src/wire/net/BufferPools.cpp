#include "wire/net/BufferPools.h"

#include <cstring>

namespace vek::net {

void PooledBuffer::Return::operator()(uint8_t* block) const {
  pools->release(block, capacity);
}

uint8_t* BufferPool::take() {
  uint8_t* block;
  {
    const zell::MutexLock lock(mutex_);
    if (free_.empty()) add_chunk();
    block = free_.back();
    free_.pop_back();
  }
  std::memset(block, 0, block_size_);
  return block;
}

void BufferPool::giveBack(uint8_t* block) {
  const zell::MutexLock lock(mutex_);
  free_.push_back(block);
}

void BufferPool::add_chunk() {
  free_.reserve((chunks_.size() + 1) * chunk_blocks_);
  chunks_.push_back(std::make_unique_for_overwrite<uint8_t[]>(chunk_blocks_ * block_size_));
  for (size_t i = chunk_blocks_; i-- > 0;) free_.push_back(chunks_.back().get() + i * block_size_);
}

PooledBuffer BufferPools::allocBuffer(size_t size) {
  for (BufferPool* pool : {&small_, &large_}) {
    if (size <= pool->blockSize()) return {pool->take(), {shared_from_this(), pool->blockSize()}};
  }
  return {new uint8_t[size], {shared_from_this(), size}};
}

PooledBuffer BufferPools::makeFrameBuffer(const FrameHeader& header, const DataView& payload) {
  PooledBuffer buffer = allocBuffer(FrameHeader::kSize + payload.size);
  const auto bytes = header.encode();
  std::memcpy(buffer.data(), bytes.data(), bytes.size());
  if (payload.size > 0) std::memcpy(buffer.data() + bytes.size(), payload.data, payload.size);
  buffer.size = bytes.size() + payload.size;
  return buffer;
}

bool BufferPools::growBuffer(PooledBuffer& buffer, size_t size) {
  if (size < buffer.size) return false;
  PooledBuffer larger = allocBuffer(size);
  if (buffer.size > 0) std::memcpy(larger.data(), buffer.data(), buffer.size);
  larger.size = buffer.size;
  buffer = std::move(larger);
  return true;
}

void BufferPools::release(uint8_t* block, size_t capacity) {
  if (capacity == small_.blockSize()) {
    small_.giveBack(block);
  } else if (capacity == large_.blockSize()) {
    large_.giveBack(block);
  } else {
    delete[] block;
  }
}

}  // namespace vek::net
