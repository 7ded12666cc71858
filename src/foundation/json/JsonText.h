// The parts of JSON text that other texts share: escaped strings and points in time.
#pragma once

#include <iosfwd>
#include <string>
#include <string_view>

#include "foundation/json/JsonValue.h"

namespace zell {

// The bytes of a JSON string, without its quotes. Slashes are escaped on request; bytes above 127 stay as they are.
void AppendJsonEscaped(std::string& target, std::string_view text, bool escape_slash);
std::string EscapeJson(std::string_view text, bool escape_slash = false);

// The quoted form "2001-09-09T01:46:40Z", in whole seconds.
void AppendQuotedDateTime(std::string& target, JsonValue::Time time);

// Reads the date and time behind the opening quote and leaves the closing one. Throws std::exception for any other
// text, for dates that do not exist and for those that nanoseconds since 1970 cannot hold.
JsonValue::Time ReadDateTime(std::istream& stream);
// The same, with the opening quote.
JsonValue::Time ReadQuotedDateTime(std::istream& stream);

}  // namespace zell
