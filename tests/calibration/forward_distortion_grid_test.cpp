/*
 * Checks a calibration that holds camera poses and derives its baseline from them.
 */
#include "calibration/ForwardDistortionGrid.h"

#include "Examples.h"
#include "calibration/LegacyGeometry.h"

TEST(ForwardDistortionGrid, KnowsOnlyWhereItsCamerasStand) {
  // Positions are in metres and the baseline in micrometres. 0.0625 and 0.125 are exact in binary,
  // so no rounding can blur the results.
  kr::ForwardDistortionGrid calibration({zell::TranslationX(0), zell::TranslationX(0.0625f)});
  EXPECT_EQ(calibration.get_baseline_um(), 62500);
  EXPECT_EQ(ThrownText<std::runtime_error>([&] { calibration.get_extrinsic_matrix(2); }),
            "Out of bounds access to ForwardDistortionGrid extrinsic matrices");
  EXPECT_EQ(ThrownText<std::invalid_argument>([&] { calibration.set_extrinsic_matrices({zell::TranslationX(1)}); }),
            "Number of extrinsics matrices does not match the number of cameras");
  // The baseline follows the matrices now in place, not those given at construction.
  calibration.set_extrinsic_matrices({zell::TranslationX(0), zell::TranslationX(0.125f)});
  EXPECT_EQ(calibration.get_baseline_um(), 125000);
  EXPECT_THROW(kr::ForwardDistortionGrid(zell::JsonValue(), 640, 480), std::runtime_error);
}
