/*
 * Checks a correction for how a device is mounted, made of a switch, an optional tilt and an
 * optional offset. Values come from JSON or the constructor, Merge lays an update over them, and
 * ToMatrix turns the outcome into a transform for a given calibration. Reading and merging are
 * compared through the JSON text, where a part that is not set is simply absent.
 */
#include "calibration/MountCorrection.h"

#include "Examples.h"

namespace {

std::string Text(const MountCorrection& correction) {
  return correction.ToValue().ToString();
}

kr::KbRad4 Pair() {
  return kr::KbRad4({ExampleKbRad4Camera(), ExampleKbRad4Camera(0.04f)});
}

}  // namespace

TEST(MountCorrection, ReadsWhatStandsBesideItsSwitch) {
  // Without the switch, everything beside it is ignored and the correction counts as enabled. A
  // tilt of 0, an offset of zeros and an offset without three numbers are all treated as not
  // given.
  const std::pair<const char*, const char*> cases[] = {
      {R"({})", R"({"enabled":true})"},
      {R"({"tilt": 5})", R"({"enabled":true})"},
      {R"({"enabled": 0, "tilt": 5, "offset": [1, 2]})", R"({"enabled":false,"tilt":5.000000})"},
      {R"({"enabled": true, "tilt": 0, "offset": [0, 0, 0]})", R"({"enabled":true})"},
      {R"({"enabled": true, "offset": [1, 2, 3]})", R"({"enabled":true,"offset":[1.000000,2.000000,3.000000]})"},
  };
  for (const auto& [given, read] : cases) EXPECT_EQ(Text(MountCorrection::FromValue(ParseJson(given))), read) << given;
  EXPECT_THROW(MountCorrection::FromValue(ParseJson(R"({"enabled": true, "offset": 3})")), std::exception);
}

TEST(MountCorrection, AnUpdateReplacesTiltAndOffsetTogether) {
  const MountCorrection::Offset offset{1, 2, 3};
  MountCorrection correction(true, 10);
  // An update that brings either a tilt or an offset replaces both, so the tilt of 10 disappears
  // here. One that brings neither, as in the last step, changes only the switch.
  correction.Merge(MountCorrection(true, std::nullopt, offset));
  EXPECT_EQ(Text(correction), R"({"enabled":true,"offset":[1.000000,2.000000,3.000000]})");
  correction.Merge(MountCorrection(false, 5));
  EXPECT_EQ(Text(correction), R"({"enabled":false,"tilt":5.000000})");
  correction.Merge(MountCorrection(true));
  EXPECT_EQ(Text(correction), R"({"enabled":true,"tilt":5.000000})");
}

TEST(MountCorrection, TiltsAboutTheAxisThroughBothCameras) {
  // Camera 1 sees the origin at -40 mm, so the axis points along positive x, and the angle is reversed.
  const MountCorrection correction(true, 90, MountCorrection::Offset{1, 2, 3});
  // Turning by -90 degrees about x sends y to -z and z to y. The offset goes into the last column
  // as given, not turned by the tilt.
  EXPECT_THAT(correction.ToMatrix(Pair()), IsNear(Rows({1, 0, 0, 1, 0, 0, 1, 2, 0, -1, 0, 3, 0, 0, 0, 1}), 1e-6));
}

TEST(MountCorrection, LeavesOtherDevicesAlone) {
  // A tilt needs an axis through two cameras. Another model, a single camera or a correction that
  // is switched off gives identity.
  const MountCorrection tilt(true, 90);
  EXPECT_EQ(tilt.ToMatrix(ExampleFisheye()), zell::Matrix4f::Identity());
  EXPECT_EQ(tilt.ToMatrix(kr::KbRad4({ExampleKbRad4Camera()})), zell::Matrix4f::Identity());
  EXPECT_EQ(MountCorrection(false, 90).ToMatrix(Pair()), zell::Matrix4f::Identity());
}
