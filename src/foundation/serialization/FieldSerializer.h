// The interfaces between archives and the types that they carry.
#pragma once

#include <cstdint>

#include "foundation/serialization/IArchive.h"
#include "foundation/serialization/OArchive.h"
#include "foundation/serialization/SerialAtom.h"

namespace zell {

// Turns values of one type into calls of an archive. There is one immutable instance per type, shared by all threads.
class field_serializer {
 public:
  virtual ~field_serializer() = default;

  virtual bool is_composite() const = 0;
  virtual SerialAtom atom() const = 0;
  virtual uint64_t get_size(OArchiveRegistry& archive, const void* value) const = 0;
  virtual void serialize(OArchiveRegistry& archive, const void* value) const = 0;
  // `length` is what precedes the value on the wire, 0 when nothing does.
  virtual void deserialize(IArchiveRegistry& archive, void* value, uint64_t length) const = 0;
  virtual bool is_dynamic() const = 0;
};

class field_serializer_object : public field_serializer {
 public:
  virtual const descriptor& get_descriptor() const = 0;
};

class field_serializer_array : public field_serializer {
 public:
  virtual const field_serializer& element_serializer() const = 0;
};

class field_serializer_map : public field_serializer {
 public:
  virtual const field_serializer& key_serializer() const = 0;
  virtual const field_serializer& value_serializer() const = 0;
};

// The elements of a sequence that is being written.
class IArrayReader {
 public:
  explicit IArrayReader(const field_serializer& serializer) : serializer(serializer) {}
  virtual ~IArrayReader() = default;

  // The size in memory of arithmetic elements, which travel back to back. 0 for all others: each gets its length.
  virtual uint64_t element_size() const = 0;
  virtual const void* element(uint64_t index) const = 0;
  virtual uint64_t count() const = 0;

  const field_serializer& serializer;
};

// The place for the elements of a sequence that is being read.
class IArrayAppender {
 public:
  explicit IArrayAppender(const field_serializer& serializer) : serializer(serializer) {}
  virtual ~IArrayAppender() = default;

  // Announces the number of elements, as the input claims it; throws when it cannot be right.
  virtual void reserve(uint64_t count) = 0;
  virtual void* append() = 0;

  const field_serializer& serializer;
};

// The entries of a dictionary that is being written.
class IDictionaryReader {
 public:
  IDictionaryReader(const field_serializer& keys, const field_serializer& values)
      : key_serializer(keys), value_serializer(values) {}
  virtual ~IDictionaryReader() = default;

  virtual uint64_t size() const = 0;
  // Moves to the next entry, at first to the first one. False when there is none.
  virtual bool next() = 0;
  virtual const void* key() const = 0;
  virtual const void* value() const = 0;

  const field_serializer& key_serializer;
  const field_serializer& value_serializer;
};

// The place for the entries of a dictionary that is being read.
class IDictionaryInserter {
 public:
  IDictionaryInserter(const field_serializer& keys, const field_serializer& values)
      : key_serializer(keys), value_serializer(values) {}
  virtual ~IDictionaryInserter() = default;

  virtual void* key_storage() = 0;
  // Enters the key in the storage, empties the storage and returns the place of the key's value.
  virtual void* insert() = 0;

  const field_serializer& key_serializer;
  const field_serializer& value_serializer;
};

}  // namespace zell
