// The kinds of values in the tagged format. The kind decides how a value is encoded.
#pragma once

#include <cstdint>
#include <string>

namespace zell {

enum class SerialAtom : int32_t {
  unknown = -1,  // a hook: no value, it runs when its record is read
  boolean = 0,
  i8,
  ui8,
  i16,
  ui16,
  i32,
  ui32,
  i64,
  ui64,
  f32,
  f64,
  f80,
  reference,  // a value of fixed size, copied as it lies in memory
  array,
  string,
  map,
  tagged_record,  // a record with identified fields
  plain_record,   // a record with positional fields only
};

// "i32", "array"... Throws std::invalid_argument for a value outside the enumeration.
std::string ToString(SerialAtom atom);

}  // namespace zell
