// The version of a resource or a firmware: 1.2.3-suffix+build.
#pragma once

#include <compare>
#include <cstdint>
#include <ostream>
#include <string>

#include "foundation/serialization/Descriptor.h"

struct SemVersion {
  int32_t major = 0;
  int32_t minor = 0;
  int32_t patch = 0;
  std::string suffix;  // a pre-release label, or empty
  int32_t build = 0;   // 0 when absent

  SemVersion() = default;
  // Never fails: numbers that are missing are 0, and a text without two dots is a build number.
  explicit SemVersion(const std::string& text);
  // For versions with a BCD form: throws std::runtime_error when major has more than two digits, or minor or patch more
  // than one.
  SemVersion(int32_t major, int32_t minor, int32_t patch, std::string suffix = "", int32_t build = 0);

  // Four decimal digits, as firmware registers have them: two for major, one for minor, one for patch. Digits above 9
  // give the empty version.
  static SemVersion FromBcd(uint32_t bcd);
  uint32_t ToBcd() const;

  // "Unknown" when all numbers are 0.
  std::string ToString() const;

  // Whether something made for version `other` works with this one.
  bool IsCompatibleWith(const SemVersion& other) const;

  // Builds are ignored. A version with a suffix comes before the same one without.
  friend bool operator==(const SemVersion& a, const SemVersion& b) { return (a <=> b) == 0; }
  friend std::weak_ordering operator<=>(const SemVersion& a, const SemVersion& b);

  static const zell::descriptor& GetDescriptor();

 private:
  void Parse(const std::string& text);
};

// The form for log messages: numbers only, and the build behind another dot.
std::ostream& operator<<(std::ostream& stream, const SemVersion& version);
