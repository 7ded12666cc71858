/*
 * Links caller-owned registrations into a list through their own next pointers, then walks it,
 * newest first, to call each descriptor getter.
 */
#include "foundation/serialization/SerialTypeRegistry.h"

namespace zell {

namespace {

SerialTypeRegistration* first_registration = nullptr;

}  // namespace

void register_serial_type(SerialTypeRegistration& registration, const std::type_info& type,
                          const descriptor& (*get_descriptor)()) {
  // Linking a record twice could close the list into a loop.
  if (registration.type) return;
  registration = {first_registration, &type, get_descriptor};
  first_registration = &registration;
}

void build_serial_descriptors() {
  for (const auto* type = first_registration; type; type = type->next) type->get_descriptor();
}

}  // namespace zell
