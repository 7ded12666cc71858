// How each kind of type is written and read. Records name their fields in a static GetDescriptor(); everything else is
// here.
#pragma once

#include <array>
#include <chrono>
#include <concepts>
#include <map>
#include <stdexcept>
#include <string>
#include <type_traits>
#include <utility>
#include <vector>

#include "foundation/serialization/Descriptor.h"

namespace zell {

// Containers call this for the types they hold. The reading archive compares serializers by
// address, so a type must yield the same object each time.
template <class T>
const field_serializer& serializer_of();

// struct Point { float x, y; static const zell::descriptor& GetDescriptor(); };
template <class T>
concept SerialRecord = requires {
  { T::GetDescriptor() } -> std::same_as<const descriptor&>;
};

// Matrices and vectors of fixed size, as Eigen has them: just their numbers.
template <class T>
concept SerialBlock = requires {
  typename T::Scalar;
  requires T::SizeAtCompileTime >
  0 && sizeof(T) == T::SizeAtCompileTime * sizeof(typename T::Scalar);
};

// bool matches too, but its full specialization is chosen over the constrained one.
template <class T>
concept SerialInteger = std::integral<T> || std::is_enum_v<T>;

// Every kind has: atom(), the flags `composite` and `dynamic`, size(), serialize() and deserialize().
template <class T>
struct serial_traits;

struct simple_serial_traits {
  static constexpr bool composite = false;
  static constexpr bool dynamic = false;
};

template <>
struct serial_traits<bool> : simple_serial_traits {
  static SerialAtom atom() { return SerialAtom::boolean; }
  static uint64_t size(OArchiveRegistry& archive, bool) { return archive.bool_size(); }
  static void serialize(OArchiveRegistry& archive, bool value) { archive.write_bool(value); }
  static void deserialize(IArchiveRegistry& archive, bool& value, uint64_t) { value = archive.read_bool(); }
};

template <SerialInteger T>
struct serial_traits<T> : simple_serial_traits {
  // Relies on the order of the enumeration, where signed and unsigned kinds alternate from i8 on:
  // uint32_t gives 1 + 4 + 1 = 6, which is ui32. Enumerations count as unsigned.
  static SerialAtom atom() {
    constexpr int width = sizeof(T) == 1 ? 0 : sizeof(T) == 2 ? 2 : sizeof(T) == 4 ? 4 : 6;
    constexpr bool is_unsigned = std::is_enum_v<T> || std::is_unsigned_v<T>;
    return static_cast<SerialAtom>(static_cast<int>(SerialAtom::i8) + width + is_unsigned);
  }
  // Signed values and enumerations are extended with their sign.
  static uint64_t wide(T value) {
    // With uint8_t as its underlying type, an enumerator of 200 turns into -56 and takes ten
    // bytes; so does an int of -1.
    if constexpr (std::is_enum_v<T>)
      return static_cast<uint64_t>(static_cast<std::make_signed_t<std::underlying_type_t<T>>>(value));
    else
      return static_cast<uint64_t>(value);
  }
  static uint64_t size(OArchiveRegistry& archive, T value) { return archive.varint_size(wide(value)); }
  static void serialize(OArchiveRegistry& archive, T value) { archive.write_varint(wide(value)); }
  static void deserialize(IArchiveRegistry& archive, T& value, uint64_t) {
    // The cast keeps the low bits, which undoes the extension: -56 becomes 200 again. A number too
    // large for T is cut, as 300 to 44 for uint8_t.
    value = static_cast<T>(archive.read_varint());
  }
};

template <>
struct serial_traits<float> : simple_serial_traits {
  static SerialAtom atom() { return SerialAtom::f32; }
  static uint64_t size(OArchiveRegistry& archive, float) { return archive.f32_size(); }
  static void serialize(OArchiveRegistry& archive, float value) { archive.write_f32(value); }
  static void deserialize(IArchiveRegistry& archive, float& value, uint64_t) { archive.read_f32(&value); }
};

template <>
struct serial_traits<double> : simple_serial_traits {
  static SerialAtom atom() { return SerialAtom::f64; }
  static uint64_t size(OArchiveRegistry& archive, double) { return archive.f64_size(); }
  static void serialize(OArchiveRegistry& archive, double value) { archive.write_f64(value); }
  static void deserialize(IArchiveRegistry& archive, double& value, uint64_t) { archive.read_f64(&value); }
};

template <>
struct serial_traits<std::chrono::duration<double>> : simple_serial_traits {
  using Seconds = std::chrono::duration<double>;
  static SerialAtom atom() { return SerialAtom::f64; }
  static uint64_t size(OArchiveRegistry& archive, Seconds) { return archive.f64_size(); }
  static void serialize(OArchiveRegistry& archive, Seconds value) { archive.write_f64(value.count()); }
  static void deserialize(IArchiveRegistry& archive, Seconds& value, uint64_t) {
    // std::chrono::duration gives no access to its count for writing, hence the detour. The value
    // is in seconds, encoded just as a plain double would be.
    double count;
    archive.read_f64(&count);
    value = Seconds(count);
  }
};

// The concept demands a size fixed at compile time and no bytes beyond the numbers, so the object
// can be copied whole. Three floats are 12 bytes, with no count in front: writer and reader must
// agree on the type.
template <SerialBlock T>
struct serial_traits<T> : simple_serial_traits {
  static SerialAtom atom() { return SerialAtom::reference; }
  static uint64_t size(OArchiveRegistry&, const T&) { return sizeof(T); }
  static void serialize(OArchiveRegistry& archive, const T& value) {
    archive.write_bytes(value.data(), sizeof(T), false);
  }
  static void deserialize(IArchiveRegistry& archive, T& value, uint64_t) {
    archive.read_bytes(value.data(), sizeof(T));
  }
};

template <>
struct serial_traits<std::string> {
  static constexpr bool composite = false;
  static constexpr bool dynamic = true;
  static SerialAtom atom() { return SerialAtom::string; }
  static uint64_t size(OArchiveRegistry& archive, const std::string& value) {
    return archive.array_size(value.data(), value.size(), 1);
  }
  static void serialize(OArchiveRegistry& archive, const std::string& value) {
    archive.write_array(value.data(), value.size(), 1);
  }
  static void deserialize(IArchiveRegistry& archive, std::string& value, uint64_t) {
    archive.read_array(
        [&value](uint32_t count) {
          // Can run several times with growing counts; resize keeps what has been read so far.
          // data() is asked for again because growth may move the characters.
          value.resize(count);
          return value.data();
        },
        1);
  }
};

template <SerialRecord T>
struct serial_traits<T> {
  static constexpr bool composite = true;
  static constexpr bool dynamic = false;
  static SerialAtom atom() { return T::GetDescriptor().atom(); }
  static uint64_t size(OArchiveRegistry& archive, const T& value) {
    return T::GetDescriptor().get_size(archive, &value);
  }
  static void serialize(OArchiveRegistry& archive, const T& value) { T::GetDescriptor().serialize(archive, &value); }
  // Of the kinds in this header, the record is the one that passes the length on: it tells where
  // the identified fields end.
  static void deserialize(IArchiveRegistry& archive, T& value, uint64_t length) {
    T::GetDescriptor().deserialize(archive, &value, length);
  }
};

// Fixed-size arrays and vectors
template <class T>
struct primitive_serial_traits {
  using Element = std::remove_reference_t<decltype(*std::data(std::declval<T&>()))>;
  // What can take another element at its end, as std::vector can, is not fixed; raw arrays and
  // std::array are.
  static constexpr bool fixed = !requires(T & sequence) { sequence.emplace_back(); };

  class CArrayImpl : public IArrayReader {
   public:
    explicit CArrayImpl(const T& sequence) : IArrayReader(serializer_of<Element>()), sequence_(sequence) {}
    // The sequence encoding just asks whether this is 0, which puts a length before each element.
    // Integers return their size here but are still written as varints.
    uint64_t element_size() const override { return std::is_arithmetic_v<Element> ? sizeof(Element) : 0; }
    const void* element(uint64_t index) const override { return std::data(sequence_) + index; }
    uint64_t count() const override { return std::size(sequence_); }

   private:
    const T& sequence_;
  };

  class ArrayImpl : public IArrayAppender {
   public:
    explicit ArrayImpl(T& sequence) : IArrayAppender(serializer_of<Element>()), sequence_(sequence) {}
    void reserve(uint64_t count) override {
      // An exact match is needed, as append() does not check its index: std::array<float, 3>
      // refuses both 2 and 4 elements.
      if (fixed && count != std::size(sequence_))
        throw std::runtime_error("Incorrect deserialization attempt into a non-fixed-size space");
    }
    // A vector grows as its elements arrive: the announced count is only a claim.
    void* append() override {
      // The address holds until the next append(), when a vector may move its elements;
      // read_sequence finishes one element before it asks for another.
      if constexpr (fixed)
        return std::data(sequence_) + appended_++;
      else
        return &sequence_.emplace_back();
    }

   private:
    T& sequence_;
    size_t appended_ = 0;
  };

  static constexpr bool composite = true;
  static constexpr bool dynamic = !fixed;
  static SerialAtom atom() { return SerialAtom::array; }
  static uint64_t size(OArchiveRegistry& archive, const T& value) { return archive.sequence_size(CArrayImpl(value)); }
  static void serialize(OArchiveRegistry& archive, const T& value) { archive.write_sequence(CArrayImpl(value)); }
  // A vector is not emptied first, so elements are added behind those it already has.
  static void deserialize(IArchiveRegistry& archive, T& value, uint64_t) {
    ArrayImpl appender(value);
    archive.read_sequence(appender);
  }
};

// Raw arrays, std::array and std::vector share one encoding, so what one wrote another can read,
// if a fixed one has the right count.
template <class E, size_t N>
struct serial_traits<E[N]> : primitive_serial_traits<E[N]> {};
template <class E, size_t N>
struct serial_traits<std::array<E, N>> : primitive_serial_traits<std::array<E, N>> {};
template <class E>
struct serial_traits<std::vector<E>> : primitive_serial_traits<std::vector<E>> {};

template <class Map>
struct serial_traits_map_t {
  using Key = typename Map::key_type;
  using Value = typename Map::mapped_type;

  // Goes through the map once. next() has to return true before key() and value() may be called,
  // and each measuring or writing needs a new reader.
  class DictionaryReaderImpl : public IDictionaryReader {
   public:
    explicit DictionaryReaderImpl(const Map& map)
        : IDictionaryReader(serializer_of<Key>(), serializer_of<Value>()), map_(map), next_(map.begin()) {}
    uint64_t size() const override { return map_.size(); }
    bool next() override {
      if (next_ == map_.end()) return false;
      // next_ is already one ahead, while current_ stays on the entry that key() and value() point
      // into.
      current_ = next_++;
      return true;
    }
    const void* key() const override { return &current_->first; }
    const void* value() const override { return &current_->second; }

   private:
    const Map& map_;
    typename Map::const_iterator next_, current_;
  };

  // Takes a key into key_, then insert() moves it into the map and returns the place for the
  // value. The slot is left with a fresh Key(), since a vector inside a key would otherwise grow
  // behind the previous one. Resetting the value does the same for a key that comes twice.
  class DictionaryInserterImpl : public IDictionaryInserter {
   public:
    explicit DictionaryInserterImpl(Map& map)
        : IDictionaryInserter(serializer_of<Key>(), serializer_of<Value>()), map_(map) {}
    void* key_storage() override { return &key_; }
    // A later value replaces an earlier one.
    void* insert() override { return &(map_[std::exchange(key_, Key())] = Value()); }

   private:
    Map& map_;
    Key key_;
  };

  static constexpr bool composite = false;
  static constexpr bool dynamic = true;
  static SerialAtom atom() { return SerialAtom::map; }
  static uint64_t size(OArchiveRegistry& archive, const Map& value) {
    DictionaryReaderImpl reader(value);
    return archive.dictionary_size(reader);
  }
  static void serialize(OArchiveRegistry& archive, const Map& value) {
    DictionaryReaderImpl reader(value);
    archive.write_dictionary(reader);
  }
  // Entries that the map already holds stay unless their key comes in again.
  static void deserialize(IArchiveRegistry& archive, Map& value, uint64_t) {
    DictionaryInserterImpl inserter(value);
    archive.read_dictionary(inserter);
  }
};

// std::map goes in key order, so the order of insertion does not show in the bytes.
template <class K, class V>
struct serial_traits<std::map<K, V>> : serial_traits_map_t<std::map<K, V>> {};

}  // namespace zell
