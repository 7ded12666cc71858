// The one dynamic value type of the system: settings files, control messages and calibrations pass through it.
#pragma once

#include <chrono>
#include <cstdint>
#include <iosfwd>
#include <map>
#include <string>
#include <string_view>
#include <utility>
#include <variant>
#include <vector>

namespace zell {

// How a value is written. Nearly all texts of the system escape slashes and are compact.
struct JsonFormat {
  bool escape_slash = true;
  bool indented = false;
};

// A tagged value with value semantics: copying copies the whole tree. Sharing one between threads needs a lock of
// the owner. This header is also read by C++17 sources.
class JsonValue {
 public:
  enum class Kind : uint8_t {
    Null,
    Array,
    Hash,
    String,
    Time,
    Bool,
    Int32,
    UInt32,
    Int64,
    UInt64,
    Float,
    Double,
    LongDouble
  };
  using Array = std::vector<JsonValue>;
  using Hash = std::map<std::string, JsonValue, std::less<>>;
  using Time = std::chrono::time_point<std::chrono::system_clock, std::chrono::nanoseconds>;

  JsonValue() = default;
  JsonValue(Array value);
  JsonValue(Hash value);
  JsonValue(std::string value);
  JsonValue(std::string_view value);
  JsonValue(const char* value);
  JsonValue(Time value);
  JsonValue(bool value);
  JsonValue(int32_t value);
  JsonValue(uint32_t value);
  JsonValue(int64_t value);
  JsonValue(uint64_t value);
  JsonValue(float value);
  JsonValue(double value);
  JsonValue(long double value);
  JsonValue(const void*) = delete;  // a stray pointer would become a bool

  JsonValue(const JsonValue&) = default;
  JsonValue(JsonValue&&) = default;
  // By value, so that a tree can be replaced by a part of itself: reply = reply["payload"].
  JsonValue& operator=(JsonValue other) noexcept {
    content_ = std::move(other.content_);
    return *this;
  }

  Kind kind() const { return static_cast<Kind>(content_.index()); }
  bool IsNull() const { return kind() == Kind::Null; }
  bool IsArray() const { return kind() == Kind::Array; }
  bool IsHash() const { return kind() == Kind::Hash; }
  bool IsString() const { return kind() == Kind::String; }

  // The member under the key, inserted as Null when missing. Throws "Value is not a hash" for any other kind.
  JsonValue& operator[](std::string_view key);
  // A copy of the member; Null when there is none or this is no hash.
  JsonValue Get(std::string_view key) const;
  // The member converted to the type of `missing`, which is the result when there is none: payload.Get("fps", 0.0).
  template <typename Value>
  Value Get(std::string_view key, Value missing) const {
    const JsonValue* member = Find(key);
    return member != nullptr ? member->As<Value>() : missing;
  }
  // The member in place; null pointer when there is none or this is no hash.
  const JsonValue* Find(std::string_view key) const;
  // The member; throws "Key: 'model_name' not present" with the key's name when there is none.
  const JsonValue& Require(std::string_view key) const;
  // A copy of the element. Throws "Not an array" for any other kind, std::out_of_range past the end.
  JsonValue At(size_t index) const;

  // The content in place; a bare std::exception for any other kind.
  const Array& GetArray() const;
  const Hash& GetHash() const;
  // The elements; throws "Type is not array" for any other kind.
  const Array& RequireArray() const;

  // The same kind with the same content; the numbers 1 and 1.0 differ.
  bool operator==(const JsonValue& other) const { return content_ == other.content_; }
  bool operator!=(const JsonValue& other) const { return !(*this == other); }

  // Conversions never fail: text without a leading number and kinds without one give 0, floating values saturate.
  std::string AsString() const;  // a string itself, any other kind its raw text
  bool AsBool() const;
  int32_t AsInt32() const;
  uint32_t AsUInt32() const;
  int64_t AsInt64() const;
  uint64_t AsUInt64() const;
  float AsFloat() const;
  double AsDouble() const;
  // The one for the type. JsonValue itself is a copy.
  template <typename Value>
  Value As() const;

  // Floating values honour the stream's precision and notation; a Double leaves the stream in fixed notation.
  void Write(std::ostream& stream, JsonFormat format = {}) const;
  std::string ToString(JsonFormat format = {}) const;

  // Reads one value and stops right behind it. On any error the target is left unchanged. Lenient about commas
  // between elements; more than 512 nested arrays and hashes are an error.
  static std::istream& Read(std::istream& stream, JsonValue& target);
  // The same from a text; false on an error. `rest`, when given, gets what follows the value.
  static bool Parse(std::string_view text, JsonValue& target, std::string_view* rest = nullptr);

 private:
  std::variant<std::monostate, Array, Hash, std::string, Time, bool, int32_t, uint32_t, int64_t, uint64_t, float,
               double, long double>
      content_;  // in the order of Kind

  friend class JsonWriter;
};

template <>
inline JsonValue JsonValue::As<JsonValue>() const {
  return *this;
}
template <>
inline std::string JsonValue::As<std::string>() const {
  return AsString();
}
template <>
inline bool JsonValue::As<bool>() const {
  return AsBool();
}
template <>
inline int32_t JsonValue::As<int32_t>() const {
  return AsInt32();
}
template <>
inline uint32_t JsonValue::As<uint32_t>() const {
  return AsUInt32();
}
template <>
inline int64_t JsonValue::As<int64_t>() const {
  return AsInt64();
}
template <>
inline uint64_t JsonValue::As<uint64_t>() const {
  return AsUInt64();
}
template <>
inline float JsonValue::As<float>() const {
  return AsFloat();
}
template <>
inline double JsonValue::As<double>() const {
  return AsDouble();
}

std::ostream& operator<<(std::ostream& stream, const JsonValue& value);

}  // namespace zell
