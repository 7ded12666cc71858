// What a record needs to list its fields:
//
//   const zell::descriptor& Point::GetDescriptor() {
//     static const zell::descriptor fields{zell::field(&Point::x), zell::field(&Point::y), zell::field(&Point::name,
//     1)}; return fields;
//   }
#pragma once

#include "foundation/serialization/SerialTraits.h"

namespace zell {

// Adds what records, sequences and dictionaries tell about themselves.
template <class T>
class field_serializer_base_t : public field_serializer {};

template <SerialRecord T>
class field_serializer_base_t<T> : public field_serializer_object {
 public:
  const descriptor& get_descriptor() const override { return T::GetDescriptor(); }
};

template <class T>
requires requires {
  typename serial_traits<T>::Element;
}
class field_serializer_base_t<T> : public field_serializer_array {
 public:
  const field_serializer& element_serializer() const override {
    return serializer_of<typename serial_traits<T>::Element>();
  }
};

template <class T>
requires requires {
  typename serial_traits<T>::Key;
}
class field_serializer_base_t<T> : public field_serializer_map {
 public:
  const field_serializer& key_serializer() const override { return serializer_of<typename serial_traits<T>::Key>(); }
  const field_serializer& value_serializer() const override {
    return serializer_of<typename serial_traits<T>::Value>();
  }
};

// Makes the traits of a type available behind the interface.
template <class T>
class field_serializer_t final : public field_serializer_base_t<T> {
  using Traits = serial_traits<T>;

 public:
  bool is_composite() const override { return Traits::composite; }
  SerialAtom atom() const override { return Traits::atom(); }
  uint64_t get_size(OArchiveRegistry& archive, const void* value) const override {
    return Traits::size(archive, *static_cast<const T*>(value));
  }
  void serialize(OArchiveRegistry& archive, const void* value) const override {
    Traits::serialize(archive, *static_cast<const T*>(value));
  }
  void deserialize(IArchiveRegistry& archive, void* value, uint64_t length) const override {
    Traits::deserialize(archive, *static_cast<T*>(value), length);
  }
  bool is_dynamic() const override { return Traits::dynamic; }
};

template <class T>
const field_serializer& serializer_of() {
  static const field_serializer_t<T> serializer;
  return serializer;
}

// Calls a member function of the record when reading comes to its place in the list.
template <class Record, void (Record::*function)()>
class hook_serializer final : public field_serializer {
 public:
  bool is_composite() const override { return false; }
  SerialAtom atom() const override { return SerialAtom::unknown; }
  uint64_t get_size(OArchiveRegistry&, const void*) const override { return 0; }
  void serialize(OArchiveRegistry&, const void*) const override {}
  void deserialize(IArchiveRegistry&, void* value, uint64_t) const override {
    (static_cast<Record*>(value)->*function)();
  }
  bool is_dynamic() const override { return true; }
};

template <class Record, class Member>
descriptor::entry field(Member Record::*member, int32_t identifier = 0, const char* name = nullptr) {
  // Only addresses are taken; there is no record here.
  alignas(Record) static char place[sizeof(Record)];
  const auto* address = reinterpret_cast<const char*>(&(reinterpret_cast<const Record*>(place)->*member));
  return {&serializer_of<Member>(), name, identifier, static_cast<uint64_t>(address - place)};
}

// The fields of a base, in place.
template <class Record, class Base>
descriptor::entry base_field() {
  alignas(Record) static char place[sizeof(Record)];
  const auto* address = reinterpret_cast<const char*>(static_cast<const Base*>(reinterpret_cast<const Record*>(place)));
  return {&serializer_of<Base>(), nullptr, 0, static_cast<uint64_t>(address - place)};
}

// hook<&Record::rebuild>()
template <auto function>
descriptor::entry hook() {
  return []<class Record>(void (Record::*)()) -> descriptor::entry {
    static const hook_serializer<Record, function> serializer;
    return {&serializer, nullptr, 0, 0};
  }(function);
}

}  // namespace zell
