// Reads the CBOR maps of .bin2 recordings.
#pragma once

#include <array>
#include <cstdint>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "cameras/recording/CborItem.h"

namespace kr {

// One pair of a map. Its value belongs to the map. An accessor throws when the value is of another type or does not
// fit.
class MetaField {
 public:
  MetaField(std::string key, const cbor_item_t* value) : key_(std::move(key)), value_(value) {}

  const std::string& key() const { return key_; }
  bool as_bool() const { return as_integer(UINT8_MAX) != 0; }
  uint32_t as_uint32() const { return static_cast<uint32_t>(as_integer(UINT32_MAX)); }
  uint64_t as_uint64() const { return as_integer(UINT64_MAX); }
  std::string as_string() const;
  std::array<float, 16> as_matrix() const;
  std::vector<std::array<float, 16>> as_matrices() const;

 private:
  uint64_t as_integer(uint64_t largest) const;
  std::array<float, 16> as_matrix(const cbor_item_t* item) const;
  [[noreturn]] void refuse_type() const;

  std::string key_;
  const cbor_item_t* value_;
};

// The map at the start of a sample; what follows it is ignored. Everything that is wrong throws std::runtime_error.
class CborMetaMap {
 public:
  explicit CborMetaMap(std::span<const uint8_t> sample);

  const MetaField* find(std::string_view key) const;  // the first of equal keys; null without one
  const MetaField& at(std::string_view key) const;

 private:
  CborItem root_;
  std::vector<MetaField> fields_;  // in map order
};

}  // namespace kr
