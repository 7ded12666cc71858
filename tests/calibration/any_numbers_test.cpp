// A calibration from outside may hold any numbers. Whatever comes out, nothing may crash, hang or be undefined.
#include <cstring>
#include <random>

#include "Examples.h"
#include "calibration/MountCorrection.h"
#include "calibration/UndistortionTable.h"

namespace {

// Results are thrown away, since the test asks only that each call comes back. Rotate180 runs
// first, so the later calls work on numbers that have already been turned once.
void UseEverything(std::shared_ptr<zell::Calibration> calibration) {
  calibration->Rotate180(std::nullopt);
  calibration->as_vector();
  calibration->pretty_print();
  calibration->to_json().ToString();
  calibration->to_binary();
  calibration->get_baseline_um();
  calibration->get_transform_to_origin(zell::OriginZellLegacy);
  MountCorrection(true, 10).ToMatrix(*calibration);
  for (uint32_t camera : {0, 1}) {
    for (float place : {0.0f, 1.0f, 500.0f}) {
      calibration->PixelToRectilinear({place, place}, camera);
      calibration->RectilinearToPixel({place, -place}, camera);
    }
  }
  GenerateUndistortionTable(calibration, true);
}

}  // namespace

TEST(AnyNumbers, AreSurvived) {
  std::mt19937 random(7);
  const float special[] = {0, -1, 1e-30f, 1e30f, INFINITY, -INFINITY, NAN};
  const auto number = [&] {
    // The lowest two bits send about a quarter of the draws to the special values, and the
    // remaining bits pick which one: 12 gives 12 / 4 % 7 = 3, which is 1e30f. Otherwise a second
    // draw becomes a float bit for bit, so denormals and NaNs can turn up too.
    const uint32_t bits = random();
    return bits % 4 == 0 ? special[bits / 4 % std::size(special)]
                         : std::bit_cast<float>(static_cast<uint32_t>(random()));
  };
  for (int round = 0; round < 50; ++round) {
    std::array<float, 46> numbers;
    std::ranges::generate(numbers, number);

    SerializedCalibration block = ExampleBlock();
    std::memcpy(&block.baseline, numbers.data(), 36 * sizeof(float));
    // Sealed after the copy, so that the checksum matches the new numbers.
    CalibrationBlockSeal(block);
    UseEverything(std::make_shared<ZellCalibration>(block, ExampleImage()));

    // An eight-byte little-endian count of 2; the 46 floats behind it are 184 bytes, exactly two
    // records of 92.
    std::vector<uint8_t> pair{2, 0, 0, 0, 0, 0, 0, 0};
    pair.resize(pair.size() + sizeof(numbers));
    std::memcpy(&pair[8], numbers.data(), sizeof(numbers));
    UseEverything(std::make_shared<kr::KbRad4>(std::span<const uint8_t>(pair)));

    const std::vector<float> left(numbers.begin(), numbers.begin() + 12), right(numbers.end() - 12, numbers.end());
    UseEverything(std::make_shared<zell::FisheyeCalibration>(64, 48, left, right));
  }
}
