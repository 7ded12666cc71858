// Versions as they are read, ordered and shown.
#include <gtest/gtest.h>

#include <sstream>

#include "foundation/packages/SemVersion.h"

namespace {

// Checks SemVersion through its text, its order and its packed digits. ToString keeps the suffix
// and puts the build after a plus sign, while the stream operator drops the suffix and joins the
// build with a dot. Text that cannot be read raises no exception: it gives a version shown as
// Unknown and logged as 0.0.0.
TEST(SemVersion, ReadsEveryForm) {
  struct Case {
    const char *text, *shown, *logged;
  };
  // A leading letter costs just the major number, so v1.2.3 reads as 0.2.3, and a lone 42 is taken
  // as the build.
  for (const Case& c : {Case{"1.2.3", "1.2.3", "1.2.3"},
                        {"1.2.3-rc1", "1.2.3-rc1", "1.2.3"},
                        {"1.2.3+45", "1.2.3+45", "1.2.3.45"},
                        {"1.2.3.45", "1.2.3+45", "1.2.3.45"},
                        {"1.2.3-rc.1+45", "1.2.3-rc.1+45", "1.2.3.45"},
                        {"1.2.3-rc.1", "1.2.3-rc.1", "1.2.3"},
                        {"1.2.3-rc+-4", "1.2.3-rc", "1.2.3"},
                        {"0.0.0-beta", "Unknown", "0.0.0"},
                        {"1.2.3+4-x", "Unknown", "0.0.0"},
                        {"v1.2.3", "0.2.3", "0.2.3"},
                        {"42", "0.0.0+42", "0.0.0.42"},
                        {"42x", "Unknown", "0.0.0"},
                        {"1.2", "Unknown", "0.0.0"},
                        {"", "Unknown", "0.0.0"}}) {
    const SemVersion version(c.text);
    EXPECT_EQ(version.ToString(), c.shown) << c.text;
    std::ostringstream logged;
    logged << version;
    EXPECT_EQ(logged.str(), c.logged) << c.text;
  }
}

TEST(SemVersion, OrdersByNumbersAndPutsSuffixesFirst) {
  // Numbers compare by value, or 1.10.0 would come before 1.9.0.
  const char* const ascending[] = {"0.9.9", "1.2.3-alpha", "1.2.3-alpha2", "1.2.3-beta", "1.2.3", "1.9.0", "1.10.0"};
  for (size_t i = 1; i < std::size(ascending); ++i) EXPECT_LT(SemVersion(ascending[i - 1]), SemVersion(ascending[i]));
  // The build takes no part in equality.
  EXPECT_EQ(SemVersion("1.2.3"), SemVersion("1.2.3+9"));
}

TEST(SemVersion, IsCompatibleWithOlderMinorVersions) {
  // The question has a direction: a must have the major number of b and at least its minor number.
  // Under major 0 even a newer minor version is refused.
  const auto works_with = [](const char* a, const char* b) { return SemVersion(a).IsCompatibleWith(SemVersion(b)); };
  EXPECT_TRUE(works_with("2.3.0", "2.1.0"));
  EXPECT_FALSE(works_with("2.1.0", "2.3.0"));
  EXPECT_FALSE(works_with("3.0.0", "2.9.9"));
  EXPECT_TRUE(works_with("0.1.0", "0.1.0"));
  EXPECT_FALSE(works_with("0.2.0", "0.1.0"));
}

TEST(SemVersion, HasAFormForFirmwareRegisters) {
  // The upper two digits hold the major number, the lower two the minor and the patch. A hex digit
  // such as A is not decimal, so 0x1A00 gives Unknown.
  EXPECT_EQ(SemVersion::FromBcd(0x1234).ToString(), "12.3.4");
  EXPECT_EQ(SemVersion(12, 3, 4).ToBcd(), 0x1234u);
  EXPECT_EQ(SemVersion::FromBcd(0x1A00).ToString(), "Unknown");
  EXPECT_EQ(SemVersion(99, 9, 9).ToBcd(), 0x9999u);
  // 99.9.9 is the largest version that fits four digits, so the constructor from numbers refuses
  // larger parts.
  EXPECT_THROW(SemVersion(100, 0, 0), std::runtime_error);
  EXPECT_THROW(SemVersion(0, 10, 0), std::runtime_error);
  EXPECT_THROW(SemVersion(0, 0, 10), std::runtime_error);
}

}  // namespace
