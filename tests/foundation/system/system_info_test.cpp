/*
 * Feeds literal text to the parsers of the system's name and processor, so the results do not
 * depend on the machine running the tests.
 */
#include "foundation/system/SystemInfo.h"

#include <gtest/gtest.h>

TEST(SystemInfo, OsVersionIsThePrettyName) {
  EXPECT_EQ(OsVersionFrom("NAME=\"Debian\"\nPRETTY_NAME=\"Debian GNU/Linux 12\"\nID=debian\n"), "Debian GNU/Linux 12");
  EXPECT_EQ(OsVersionFrom("PRETTY_NAME=\"A\"\nPRETTY_NAME=\"B\""), "B");
  // Without quotes the whole line comes back, key included; a missing closing quote costs nothing.
  EXPECT_EQ(OsVersionFrom("PRETTY_NAME=Debian\n"), "PRETTY_NAME=Debian");
  EXPECT_EQ(OsVersionFrom("PRETTY_NAME=\"half"), "half");
  EXPECT_EQ(OsVersionFrom("NAME=x\n"), "");
}

TEST(SystemInfo, ProcessorIsTheLastOneListed) {
  const std::string two_processors =
      "processor\t: 0\nvendor_id\t: GenuineIntel\nmodel name\t: First\nflags\t\t: a b\n\n"
      "processor\t: 1\nvendor_id\t: AuthenticAMD\nmodel name\t: Second\n";
  EXPECT_EQ(CpuManufacturerFrom(two_processors), "AMD");
  EXPECT_EQ(CpuModelFrom(two_processors), "Second");
  EXPECT_EQ(CpuManufacturerFrom("vendor_id\t: Other\n"), "Other");
  // The last text lacks its newline and is taken as incomplete, unlike the finished "Other" line
  // above.
  for (const char* text : {"", "processor\t: 0\nFeatures\t: fp asimd\n", "vendor_id\t: cut off"}) {
    EXPECT_EQ(CpuManufacturerFrom(text), "Unknown") << text;
    EXPECT_EQ(CpuModelFrom(text), "Unknown") << text;
  }
}
