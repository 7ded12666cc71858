/*
 * Reads versions from text or from packed decimal digits, writes them back in both forms, and
 * orders them. Parse() works on members that start out as 0 or empty, so whatever it does not
 * reach stays that way. Equality is built on <=>, which leaves out the build.
 */
#include "foundation/packages/SemVersion.h"

#include <fmt/format.h>

#include <cstdlib>
#include <locale>
#include <sstream>
#include <stdexcept>
#include <tuple>
#include <utility>

#include "foundation/serialization/DescribeRecord.h"

namespace {

int32_t number_at(const std::string& text, size_t position) {
  return static_cast<int32_t>(std::strtol(text.c_str() + position, nullptr, 10));
}

// 0 unless the whole text is a number.
int32_t whole_number(const std::string& text) {
  std::istringstream stream(text);
  stream.imbue(std::locale::classic());
  int32_t number = 0;
  // The peek turns "12a" down, and a number too large for 32 bits fails the extraction; both give
  // 0.
  return stream >> number && stream.peek() == std::istringstream::traits_type::eof() ? number : 0;
}

}  // namespace

SemVersion::SemVersion(const std::string& text) {
  Parse(text);
}

SemVersion::SemVersion(int32_t major, int32_t minor, int32_t patch, std::string suffix, int32_t build)
    : major(major), minor(minor), patch(patch), suffix(std::move(suffix)), build(build) {
  if (major > 99) throw std::runtime_error("sem major version number is to high to be used for BCD");
  if (minor > 9) throw std::runtime_error("sem minor version number is to high to be used for BCD");
  if (patch > 9) throw std::runtime_error("sem patch version number is to high to be used for BCD");
}

void SemVersion::Parse(const std::string& text) {
  constexpr size_t none = std::string::npos;
  const size_t first_dot = text.find('.');
  const size_t second_dot = first_dot == none ? none : text.find('.', first_dot + 1);
  if (second_dot == none) {
    build = whole_number(text);
    return;
  }

  const size_t dash = text.find('-', second_dot + 1);
  size_t plus = text.find('+', second_dot + 1);
  if (dash == none && plus == none) plus = text.find('.', second_dot + 1);
  if (dash != none && plus < dash) return;

  major = number_at(text, 0);
  minor = number_at(text, first_dot + 1);
  patch = number_at(text, second_dot + 1);
  if (dash != none) suffix = text.substr(dash + 1, plus == none ? none : plus - dash - 1);
  // Behind a suffix the '+' is the number's sign, so that "+-4" is none.
  if (plus != none) build = number_at(text, dash != none ? plus : plus + 1);
}

SemVersion SemVersion::FromBcd(uint32_t bcd) {
  const auto digit = [bcd](int shift) { return static_cast<int32_t>(bcd >> shift & 15); };
  for (const int shift : {0, 4, 8, 12})
    if (digit(shift) > 9) return {};
  // 0x1234 becomes 12.3.4; bits above the lowest 16 are ignored.
  return {10 * digit(12) + digit(8), digit(4), digit(0)};
}

uint32_t SemVersion::ToBcd() const {
  // Parsed versions are not held to the limits of the other constructor. The masks keep a minor or
  // patch above 15 from spilling into the digit beside it.
  return static_cast<uint32_t>(major / 10 << 12 | major % 10 << 8 | (minor & 15) << 4 | (patch & 15));
}

std::string SemVersion::ToString() const {
  // Testing the build as well lets a bare build number such as "12" come out as "0.0.0+12", which
  // Parse() reads back the same.
  if (major == 0 && minor == 0 && patch == 0 && build == 0) return "Unknown";
  std::string text = fmt::format("{}.{}.{}", major, minor, patch);
  if (!suffix.empty()) text.append("-").append(suffix);
  if (build > 0) text += fmt::format("+{}", build);
  return text;
}

bool SemVersion::IsCompatibleWith(const SemVersion& other) const {
  // For major version 0 just an equal version will do. Otherwise 1.4.0 works for 1.2.9 but not for
  // 1.5.0 or 2.0.0; patch and suffix do not count.
  if (other.major == 0) return *this == other;
  return major == other.major && minor >= other.minor;
}

std::weak_ordering operator<=>(const SemVersion& a, const SemVersion& b) {
  // false sorts before true, so 1.2.3-rc precedes 1.2.3. Suffixes compare as text, which puts rc10
  // before rc9.
  const auto key = [](const SemVersion& version) {
    return std::make_tuple(version.major, version.minor, version.patch, version.suffix.empty(),
                           std::string_view(version.suffix));
  };
  return key(a) <=> key(b);
}

std::ostream& operator<<(std::ostream& stream, const SemVersion& version) {
  stream << version.major << '.' << version.minor << '.' << version.patch;
  if (version.build != 0) stream << '.' << version.build;
  return stream;
}

const zell::descriptor& SemVersion::GetDescriptor() {
  using zell::field;
  static const zell::descriptor fields{field(&SemVersion::major), field(&SemVersion::minor), field(&SemVersion::patch),
                                       field(&SemVersion::build), field(&SemVersion::suffix)};
  return fields;
}
