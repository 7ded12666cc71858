// The words under which modes and orientations stand in settings, model archives and control messages.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "data/CameraOrientation.h"
#include "data/TrackingMode.h"

using namespace zell;
using testing::ElementsAre;
using testing::IsEmpty;

TEST(TrackingMode, IsReadInAnyLetterCaseAndWrittenCapitalised) {
  for (const char* name : {"HMD", "Hmd", "hmd"}) EXPECT_EQ(TrackingModeFromString(name), TrackingMode::Hmd) << name;
  // Blanks are not trimmed here, unlike in camera orientations. "Any" is written for an empty
  // optional but is not read back as a mode.
  for (const char* name : {"", "desktop ", "any"}) EXPECT_EQ(TrackingModeFromString(name), std::nullopt) << name;
  EXPECT_EQ(to_string(TrackingMode::Screentop), "Screentop");
  // A value without a name is written as its number instead of failing.
  EXPECT_EQ(to_string(static_cast<TrackingMode>(3)), "Unsupported: 3");
  EXPECT_EQ(to_string(std::optional<TrackingMode>()), "Any");
}

TEST(TrackingModeSet, HoldsTheNamedModes) {
  const TrackingModeSet set({"desktop", "HMD", "hmd"});
  // Two different modes set the two lowest bits, 1 + 2 = 3; the second "hmd" adds nothing.
  EXPECT_EQ(set.mask(), 3);
  EXPECT_TRUE(set.Intersects(TrackingMode::Desktop));
  EXPECT_FALSE(set.Intersects(TrackingMode::Screentop));
  // The names come out in the set's own order and capitals, not as they were given: "desktop" came
  // first above.
  EXPECT_THAT(to_strings(set), ElementsAre("Hmd", "Desktop"));
  EXPECT_THAT(to_strings({}), IsEmpty());
  try {
    TrackingModeSet({"hmd", "VR"});
    // Reached only if the constructor accepts "VR". One unknown word refuses the whole list, even
    // beside a good one.
    FAIL() << "an unknown mode must be refused";
  } catch (const std::runtime_error& error) {
    EXPECT_STREQ(error.what(), "Could not create a tracking mode set from mode: VR");
  }
}

TEST(CameraOrientation, ReadsWhatItWritesAndSomeOtherWords) {
  const struct {
    CameraOrientation orientation;
    std::vector<std::string> texts;  // the first is the one written
  } cases[] = {{CameraOrientation::Automatic, {"automatic", " auto matic\t"}},
               {CameraOrientation::FixedNormal, {"fixed-normal", "fixednormal", "normal", "default"}},
               {CameraOrientation::FixedInverted, {"fixed-inverted", "fixed inverted", "inverted", "reversed"}}};
  for (const auto& [orientation, texts] : cases) {
    EXPECT_EQ(to_string(orientation), texts.front());
    // Blanks are dropped inside a word as well as around it, so " auto matic\t" reads as
    // "automatic" and "fixed inverted" as "fixedinverted".
    for (const auto& text : texts) EXPECT_EQ(CameraOrientationFromString(text), orientation) << text;
  }
  EXPECT_EQ(to_string(static_cast<CameraOrientation>(-1)), "Unsupported: -1");
  try {
    CameraOrientationFromString("Up side");
    FAIL() << "an unknown orientation must be refused";
  } catch (const std::runtime_error& error) {
    // The message quotes the text after its blanks were dropped but with its capitals kept: "Up
    // side" becomes "Upside".
    EXPECT_STREQ(error.what(), "Could not create Camera Orientation from: Upside");
  }
}
