#include "foundation/json/JsonValue.h"

#include <stdexcept>
#include <type_traits>

#include "foundation/json/FromString.h"
#include "foundation/json/SaturatingCast.h"

namespace zell {
namespace {

// The one conversion to numbers, for the content of any kind.
template <typename Number>
struct ToNumber {
  template <typename Content>
  Number operator()(const Content& content) const {
    if constexpr (std::is_same_v<Content, std::string>) {
      return from_string<Number>(content);
    } else if constexpr (std::is_floating_point_v<Content> && std::is_integral_v<Number>) {
      return SaturatingCast<Number>(content);
    } else if constexpr (std::is_arithmetic_v<Content>) {
      return static_cast<Number>(content);
    } else {
      return 0;
    }
  }
};

struct ToBool {
  bool operator()(std::monostate) const { return false; }
  bool operator()(const std::string& text) const { return !text.empty() && text != "0" && text != "false"; }
  template <typename Content>
  bool operator()(const Content& content) const {
    if constexpr (std::is_arithmetic_v<Content>) {
      return content != 0;
    } else {
      return true;
    }
  }
};

}  // namespace

JsonValue::JsonValue(Array value) : content_(std::move(value)) {}
JsonValue::JsonValue(Hash value) : content_(std::move(value)) {}
JsonValue::JsonValue(std::string value) : content_(std::move(value)) {}
JsonValue::JsonValue(std::string_view value) : content_(std::string(value)) {}
JsonValue::JsonValue(const char* value) : content_(std::string(value)) {}
JsonValue::JsonValue(Time value) : content_(value) {}
JsonValue::JsonValue(bool value) : content_(value) {}
JsonValue::JsonValue(int32_t value) : content_(value) {}
JsonValue::JsonValue(uint32_t value) : content_(value) {}
JsonValue::JsonValue(int64_t value) : content_(value) {}
JsonValue::JsonValue(uint64_t value) : content_(value) {}
JsonValue::JsonValue(float value) : content_(value) {}
JsonValue::JsonValue(double value) : content_(value) {}
JsonValue::JsonValue(long double value) : content_(value) {}

JsonValue& JsonValue::operator[](std::string_view key) {
  Hash* hash = std::get_if<Hash>(&content_);
  if (hash == nullptr) throw std::runtime_error("Value is not a hash");
  const auto member = hash->lower_bound(key);
  if (member != hash->end() && member->first == key) return member->second;
  return hash->emplace_hint(member, key, JsonValue())->second;
}

JsonValue JsonValue::Get(std::string_view key) const {
  const JsonValue* member = Find(key);
  return member != nullptr ? *member : JsonValue();
}

const JsonValue* JsonValue::Find(std::string_view key) const {
  const Hash* hash = std::get_if<Hash>(&content_);
  if (hash == nullptr) return nullptr;
  const auto member = hash->find(key);
  return member != hash->end() ? &member->second : nullptr;
}

const JsonValue& JsonValue::Require(std::string_view key) const {
  const JsonValue* member = Find(key);
  if (member == nullptr) throw std::runtime_error("Key: '" + std::string(key) + "' not present");
  return *member;
}

JsonValue JsonValue::At(size_t index) const {
  if (!IsArray()) throw std::runtime_error("Not an array");
  return GetArray().at(index);
}

const JsonValue::Array& JsonValue::GetArray() const {
  if (!IsArray()) throw std::exception();
  return *std::get_if<Array>(&content_);
}

const JsonValue::Hash& JsonValue::GetHash() const {
  if (!IsHash()) throw std::exception();
  return *std::get_if<Hash>(&content_);
}

const JsonValue::Array& JsonValue::RequireArray() const {
  if (!IsArray()) throw std::runtime_error("Type is not array");
  return GetArray();
}

bool JsonValue::AsBool() const {
  return std::visit(ToBool(), content_);
}
int32_t JsonValue::AsInt32() const {
  return std::visit(ToNumber<int32_t>(), content_);
}
uint32_t JsonValue::AsUInt32() const {
  return std::visit(ToNumber<uint32_t>(), content_);
}
int64_t JsonValue::AsInt64() const {
  return std::visit(ToNumber<int64_t>(), content_);
}
uint64_t JsonValue::AsUInt64() const {
  return std::visit(ToNumber<uint64_t>(), content_);
}
float JsonValue::AsFloat() const {
  return std::visit(ToNumber<float>(), content_);
}
double JsonValue::AsDouble() const {
  return std::visit(ToNumber<double>(), content_);
}

}  // namespace zell
