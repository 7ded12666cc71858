/*
 * Names a kind of value by looking it up in a table in enumeration order.
 */
#include "foundation/serialization/SerialAtom.h"

#include <array>
#include <stdexcept>

namespace zell {

std::string ToString(SerialAtom atom) {
  constexpr std::array names{"[?]", "bool", "i8",  "ui8", "i16",   "ui16",   "i32", "ui32",  "i64",  "ui64",
                             "f32", "f64",  "f80", "ref", "array", "string", "map", "descr", "DESCR"};
  // Shifted because unknown is -1; anything lower wraps to a huge index and is refused.
  const auto index = static_cast<size_t>(static_cast<int64_t>(atom) + 1);
  if (index >= names.size()) throw std::invalid_argument("Attempted to ToString an unrecognized serial atom type");
  return names[index];
}

}  // namespace zell
