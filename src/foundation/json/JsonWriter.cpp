// Writing JSON values as text.
#include <array>
#include <charconv>
#include <cmath>
#include <ostream>
#include <stdexcept>
#include <type_traits>

#include "foundation/json/FloatingText.h"
#include "foundation/json/JsonText.h"
#include "foundation/json/JsonValue.h"

namespace zell {
namespace {

FloatingStyle style_of(const std::ostream& stream) {
  FloatingStyle style;
  style.precision = static_cast<int>(stream.precision());
  const auto notation = stream.flags() & std::ios_base::floatfield;
  if (notation == std::ios_base::fixed) style.notation = std::chars_format::fixed;
  if (notation == std::ios_base::scientific) style.notation = std::chars_format::scientific;
  return style;
}

}  // namespace

// Appends one tree of values to a text.
class JsonWriter {
 public:
  // The raw form leaves out quotes and escapes.
  JsonWriter(std::string& text, JsonFormat format, bool raw, FloatingStyle style)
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
    if (!std::isfinite(value)) return write(std::monostate());
    AppendFloating(text_, value, style_);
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
  FloatingStyle style_;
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
