// Camera kinds come from the built-in table or from files that people write by hand.
#include "cameras/capture/characteristics/CaptureDeviceCharacteristics.h"
#include "foundation/config/ResourceManager.h"
#include "tests/cameras/UserDirectory.h"

namespace {

using zell::ResourceLocation;

class Characteristics : public UserDirectoryTest {
 protected:
  // Goes through a real file in the user directory, which the fixture has emptied, so the parser
  // is tested together with the lookup of the file.
  static CaptureDeviceCharacteristics from(const std::string& json) {
    write("kind.json", json);
    return CaptureDeviceCharacteristics::CreateFromFile("kind.json", ResourceLocation::User);
  }
};

TEST_F(Characteristics, ReadsEveryField) {
  // Numbers and truth values are written both plainly and as strings, and transpose is a number,
  // since hand-written files mix these forms.
  const auto kind = from(R"({"captureBackend":"uvc","centeringImage":"false","frameWidth":640,"frameHeight":"240",
      "transpose":1,"imageCount":4,"fps":"59.5","vendor_id":4660,"product_id":22136})");
  EXPECT_EQ(kind.captureBackend, "uvc");
  EXPECT_FALSE(kind.centeringImage);
  EXPECT_EQ(kind.frameWidth, 640u);
  EXPECT_EQ(kind.frameHeight, 240u);
  EXPECT_TRUE(kind.transpose);
  EXPECT_EQ(kind.imageCount, 4u);
  EXPECT_EQ(kind.fps, 59.5);
  EXPECT_EQ(kind.vendor_id, 4660u);
  EXPECT_EQ(kind.product_id, 22136u);
  // A rate read from the file is not an override; SetFps is what sets that flag.
  EXPECT_FALSE(kind.fpsOverride);
}

TEST_F(Characteristics, SurvivesOddValues) {
  // isStereo false wins over imageCount 2 and gives one image. An array or null counts as 0, and
  // 1e300 is clamped to the largest 32-bit value instead of wrapping.
  const auto kind = from(R"({"isStereo":false,"imageCount":2,"fps":[1],"frameWidth":null,"frameHeight":1e300})");
  EXPECT_EQ(kind.captureBackend, "null");
  EXPECT_EQ(kind.imageCount, 1u);
  EXPECT_EQ(kind.fps, 0);
  EXPECT_EQ(kind.frameWidth, 0u);
  EXPECT_EQ(kind.frameHeight, UINT32_MAX);
}

TEST_F(Characteristics, AMissingFileIsAnEmptyKindAndABrokenOneAnError) {
  EXPECT_EQ(CaptureDeviceCharacteristics::CreateFromFile("none.json", ResourceLocation::User).imageCount, 0u);
  for (const char* text : {"", "[1]", "{\"fps\":"}) {
    try {
      from(text);
      // Without this line a text that is accepted by mistake would let the test pass silently.
      ADD_FAILURE() << text;
    } catch (const std::runtime_error& error) {
      EXPECT_STREQ(error.what(), "Value is not a hash");
    }
  }
}

TEST_F(Characteristics, OnlyARealRateOverridesTheBuiltInOne) {
  auto kind = CaptureDeviceCharacteristics::GetDefault(1);
  // Rates of zero or below are ignored and leave the built-in 90 in place.
  EXPECT_EQ(kind.SetFps(0).SetFps(-30).fps, 90);
  EXPECT_FALSE(kind.fpsOverride);
  EXPECT_EQ(kind.SetFps(45).fps, 45);
  EXPECT_TRUE(kind.fpsOverride);
  // An unknown index gives a kind without a product id, not an exception.
  EXPECT_EQ(CaptureDeviceCharacteristics::GetDefault(7).product_id, 0u);
}

}  // namespace
