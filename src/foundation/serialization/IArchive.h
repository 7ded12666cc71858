// What serializers read values from.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <utility>
#include <vector>

namespace zell {

class IArrayAppender;
class IDictionaryInserter;
class descriptor;
class field_serializer;

using CleanupFunction = void (*)(void* object);

// Objects that plain pointers of a read value refer to. They are destroyed with the list.
class CleanupList {
 public:
  CleanupList() = default;
  ~CleanupList() {
    for (const auto& [object, cleanup] : objects_) cleanup(object);
  }
  CleanupList(const CleanupList&) = delete;
  CleanupList& operator=(const CleanupList&) = delete;

  void add(void* object, CleanupFunction cleanup) { objects_.emplace_back(object, cleanup); }

 private:
  std::vector<std::pair<void*, CleanupFunction>> objects_;
};

namespace internal {

// Holds a value that was read and what it refers to. The value goes first.
template <class T>
struct Allocation {
  CleanupList cleanups;
  T value;
};

}  // namespace internal

// An object that was reached through a smart pointer. A unique pointer takes over `object`; `owner` is then empty.
struct SharedReference {
  void* object = nullptr;
  std::shared_ptr<void> owner;
};

// Creates and destroys objects that plain pointers refer to.
struct ReferenceAllocator {
  std::function<void*()> allocate;
  CleanupFunction cleanup;
};

// Every read throws std::runtime_error when the input ends too early.
class IArchive {
 public:
  IArchive() = default;
  virtual ~IArchive() = default;
  IArchive(const IArchive&) = delete;
  IArchive& operator=(const IArchive&) = delete;

  // Advances over bytes whose content does not matter, also past the end of the input.
  virtual void skip(uint64_t count) = 0;
  // Bytes consumed through this archive.
  virtual uint64_t position() const = 0;
  virtual void read_bytes(void* data, uint64_t count) = 0;
  // Reads a 32-bit count and as many elements. `allocate` makes room for a number of elements and returns where they
  // are; it is called again with a larger number, and must keep what is there, when the input's length is unknown.
  virtual void read_array(const std::function<void*(uint32_t)>& allocate, uint8_t element_size) = 0;
  virtual bool read_bool() = 0;
  // Callers keep the low bits that their type has.
  virtual uint64_t read_varint() = 0;
  virtual void read_f32(float* value) = 0;
  virtual void read_f64(double* value) = 0;
  virtual void read_f80(long double* value) = 0;
};

class IArchiveRegistry : public IArchive {
 public:
  // Reads an object, and everything that it refers to, into storage of the caller, who takes over the objects behind
  // plain pointers through `cleanups`. Without a list, a value that has such objects is refused.
  virtual void deserialize_into(const field_serializer& serializer, void* object, CleanupList* cleanups) = 0;
  // The referenced object may be used at once, but has its content only after deserialize_into.
  virtual SharedReference read_shared_reference(const std::function<SharedReference()>& factory,
                                                const field_serializer& serializer, bool unique) = 0;
  virtual void* read_reference(const ReferenceAllocator& allocator, const field_serializer& serializer) = 0;
  // `length` is the number of bytes of the whole body. Without a length, 0, only positional fields are read.
  virtual void read_descriptor(const descriptor& type, void* object, uint64_t length) = 0;
  virtual void read_sequence(IArrayAppender& sequence) = 0;
  virtual void read_dictionary(IDictionaryInserter& dictionary) = 0;
};

}  // namespace zell
