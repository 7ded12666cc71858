// Makes the descriptors of all record types while the program still has one thread.
#pragma once

#include <typeinfo>

#include "foundation/serialization/Descriptor.h"

namespace zell {

// One registered type. It lives as long as the program and is linked into the list of all of them.
struct SerialTypeRegistration {
  SerialTypeRegistration* next = nullptr;
  const std::type_info* type = nullptr;
  const descriptor& (*get_descriptor)() = nullptr;
};

// Registering the same record again changes nothing. Call this from the start-up code, not from several threads.
void register_serial_type(SerialTypeRegistration& registration, const std::type_info& type,
                          const descriptor& (*get_descriptor)());

template <class Record>
void register_serial_type() {
  static SerialTypeRegistration registration;
  register_serial_type(registration, typeid(Record), Record::GetDescriptor);
}

// Builds the descriptor of every registered type.
void build_serial_descriptors();

}  // namespace zell
