// Writing JSON values as text.
#include <algorithm>
#include <array>
#include <charconv>
#include <cmath>
#include <ostream>
#include <stdexcept>
#include <type_traits>

#include "foundation/json/JsonText.h"
#include "foundation/json/JsonValue.h"

namespace zell {
namespace {

// How the next floating value is written, as a stream would keep it.
struct NumberStyle {
  std::chars_format notation = std::chars_format::general;
  int precision = 6;
};

NumberStyle style_of(const std::ostream& stream) {
  NumberStyle style;
  style.precision = static_cast<int>(stream.precision());
  const auto notation = stream.flags() & std::ios_base::floatfield;
  if (notation == std::ios_base::fixed) style.notation = std::chars_format::fixed;
  if (notation == std::ios_base::scientific) style.notation = std::chars_format::scientific;
  return style;
}

// The text of one number. Long enough for any double in fixed notation with a usual precision; a stream that asks for
// more digits gets the shortest exact text instead.
using Buffer = std::array<char, 400>;

template <typename Floating>
std::string_view shortest_text(Buffer& buffer, Floating value) {
  char* end = std::to_chars(buffer.data(), buffer.data() + buffer.size(), value).ptr;
  if (std::string_view(buffer.data(), end - buffer.data()).find_first_of(".e") == std::string_view::npos) {
    *end++ = '.';
    *end++ = '0';
  }
  return {buffer.data(), static_cast<size_t>(end - buffer.data())};
}

// The number of digits behind the point that show `precision` significant digits in general notation; -1 when such a
// number takes an exponent.
int general_decimals(double value, int precision) {
  Buffer buffer;
  const auto result =
      std::to_chars(buffer.data(), buffer.data() + buffer.size(), value, std::chars_format::scientific, precision - 1);
  if (result.ec != std::errc()) return -1;
  const char* exponent_text = result.ptr;
  while (exponent_text[-1] != 'e') --exponent_text;
  int exponent = 0;
  std::from_chars(exponent_text + (*exponent_text == '+'), result.ptr, exponent);
  return exponent >= -4 && exponent < precision ? precision - 1 - exponent : -1;
}

// The value with its decimal point always shown; empty when the text does not fit.
std::string_view styled_text(Buffer& buffer, double value, NumberStyle style) {
  if (style.notation == std::chars_format::general) {
    const int precision = std::max(style.precision, 1);
    const int decimals = general_decimals(value, precision);
    style = decimals < 0 ? NumberStyle{std::chars_format::scientific, precision - 1}
                         : NumberStyle{std::chars_format::fixed, decimals};
  }
  const auto result =
      std::to_chars(buffer.data(), buffer.data() + buffer.size() - 1, value, style.notation, style.precision);
  if (result.ec != std::errc()) return {};
  char* end = result.ptr;
  if (style.precision == 0) {  // to_chars leaves the point out
    char* point = std::find(buffer.data(), end, 'e');
    std::copy_backward(point, end, end + 1);
    *point = '.';
    ++end;
  }
  return {buffer.data(), static_cast<size_t>(end - buffer.data())};
}

// The usual case in one conversion: the shortest exact text, padded to six decimals when it has fewer. Empty for values
// that need the long way.
std::string_view padded_text(Buffer& buffer, double value) {
  constexpr double exact_limit = 1e9;  // below it doubles lie closer together than six decimals
  if (std::abs(value) >= exact_limit) return {};
  char* end = std::to_chars(buffer.data(), buffer.data() + buffer.size(), value).ptr;
  if (std::find(buffer.data(), end, 'e') != end) return {};
  char* point = std::find(buffer.data(), end, '.');
  if (point == end) *end++ = '.';
  while (end - point < 7) *end++ = '0';
  return {buffer.data(), static_cast<size_t>(end - buffer.data())};
}

// The styled text when it reads back as the same value, else the shortest text that does.
template <typename Floating>
std::string_view exact_text(Buffer& buffer, Floating value, NumberStyle style) {
  if (style.notation == std::chars_format::fixed && style.precision == 6) {
    const std::string_view text = padded_text(buffer, value);
    if (!text.empty()) return text;
  }
  const std::string_view text = styled_text(buffer, value, style);
  Floating read_back = 0;
  std::from_chars(text.data(), text.data() + text.size(), read_back);
  return !text.empty() && read_back == value ? text : shortest_text(buffer, value);
}

}  // namespace

// Appends one tree of values to a text.
class JsonWriter {
 public:
  // The raw form leaves out quotes and escapes.
  JsonWriter(std::string& text, JsonFormat format, bool raw, NumberStyle style)
      : text_(text), format_(format), raw_(raw), style_(style) {}

  void Write(const JsonValue& value) {
    if (value.content_.valueless_by_exception())
      throw std::runtime_error("Unrecognized value type, failed to serialize.");
    std::visit([this](const auto& content) { write(content); }, value.content_);
  }

  bool ends_in_fixed_notation() const { return style_.notation == std::chars_format::fixed; }

 private:
  void write(std::monostate) { text_ += "null"; }
  void write(bool value) { text_ += value ? "true" : "false"; }
  void write(JsonValue::Time value) { AppendQuotedDateTime(text_, value); }

  template <typename Integer>
  std::enable_if_t<std::is_integral_v<Integer>> write(Integer value) {
    std::array<char, 24> buffer;
    text_.append(buffer.data(), std::to_chars(buffer.data(), buffer.data() + buffer.size(), value).ptr);
  }

  void write(float value) { write_exact(value); }
  void write(double value) {
    style_.notation = std::chars_format::fixed;  // and so it stays for what follows
    write_exact(value);
  }

  template <typename Floating>
  void write_exact(Floating value) {
    Buffer buffer;
    text_ += std::isfinite(value) ? exact_text(buffer, value, style_) : "null";
  }

  void write(long double value) {
    if (!std::isfinite(value)) return write(std::monostate());
    std::string buffer(64, '\0');
    for (;;) {
      const auto result =
          std::to_chars(buffer.data(), buffer.data() + buffer.size(), value, style_.notation, style_.precision);
      if (result.ec == std::errc()) return static_cast<void>(text_.append(buffer.data(), result.ptr));
      buffer.resize(buffer.size() * 4);  // fixed notation can take thousands of digits
    }
  }

  void write(const std::string& value) {
    if (raw_) {
      text_ += value;
      return;
    }
    text_ += '"';
    AppendJsonEscaped(text_, value, format_.escape_slash);
    text_ += '"';
  }

  void write(const JsonValue::Array& array) {
    write_elements('[', ']', array, [this](const JsonValue& element) { Write(element); });
  }

  void write(const JsonValue::Hash& hash) {
    write_elements('{', '}', hash, [this](const auto& member) {
      write(member.first);
      text_ += format_.indented ? ": " : ":";
      Write(member.second);
    });
  }

  template <typename Elements, typename WriteElement>
  void write_elements(char opening, char closing, const Elements& elements, const WriteElement& write_element) {
    text_ += opening;
    ++depth_;
    bool first = true;
    for (const auto& element : elements) {
      if (!first) text_ += ',';
      first = false;
      start_line();
      write_element(element);
    }
    --depth_;
    start_line();
    text_ += closing;
  }

  void start_line() {
    if (!format_.indented) return;
    text_ += '\n';
    text_.append(2 * depth_, ' ');
  }

  std::string& text_;
  const JsonFormat format_;
  const bool raw_;
  NumberStyle style_;
  size_t depth_ = 0;
};

std::string JsonValue::ToString(JsonFormat format) const {
  std::string text;
  JsonWriter(text, format, false, {}).Write(*this);
  return text;
}

std::string JsonValue::AsString() const {
  if (const auto* string = std::get_if<std::string>(&content_)) return *string;
  std::string text;
  JsonWriter(text, {}, true, {}).Write(*this);
  return text;
}

void JsonValue::Write(std::ostream& stream, JsonFormat format) const {
  std::string text;
  JsonWriter writer(text, format, false, style_of(stream));
  writer.Write(*this);
  if (writer.ends_in_fixed_notation()) stream.setf(std::ios_base::fixed, std::ios_base::floatfield);
  stream.write(text.data(), static_cast<std::streamsize>(text.size()));
}

std::ostream& operator<<(std::ostream& stream, const JsonValue& value) {
  value.Write(stream);
  return stream;
}

}  // namespace zell
