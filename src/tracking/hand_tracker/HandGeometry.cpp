/*
 * Holds the fixed measures of the hand model and hands out constant references to them. The tables
 * are built on first use, by one thread while others wait, and last until the program ends, so the
 * references can be kept. The single-precision copy is drawn from the same table and differs on
 * purpose only in the thumb's flexion limits.
 */
#include "tracking/hand_tracker/HandGeometry.h"

#include <fmt/format.h>

#include <cstdio>
#include <stdexcept>

namespace zell {

const FingerGeometry& finger_geometry(int finger) {
  // Rows run from the thumb to the little finger. rest, lower and upper follow FingerParam: Curl1,
  // Flex, Spread, Curl2, so a rest spread of 0.5 is the middle of the range. forward and up must
  // stay unit vectors at right angles, because the fit crosses them for the side and reads sines
  // and cosines off them.
  static const std::array<FingerGeometry, finger_count> fingers{{
      {
          .base = {19.3382610281, -6.0, 53.168484654},
          .forward = {0.436329113772, 0.0, -0.899787143982},
          .up = {0.804793943718, 0.447213915513, 0.390264553767},
          .lengths = {46.22, 31.57, 16.69},
          .radius = 9.375,
          .rest = {0.1, 0.0, 0.5, 0.1},
          .lower = {-0.3, -0.6, 0.0, -0.6},
          .upper = {0.78, 0.7, 1.6, 1.4},
          .metacarpal = 0.0,
      },
      {
          .base = {23.1812851873, 2.0, -23.1493459317},
          .forward = {0.166044313785, -0.14834045293, -0.974897120667},
          .up = {0.0249066470677, 0.988936352868, -0.1462345681},
          .lengths = {39.78, 22.38, 12.18},
          .radius = 8.955,
          .rest = {0.2, 0.0, 0.5, 0.16},
          .lower = {0.0, -0.6, -0.25, 0.0},
          .upper = {1.57, 1.5, 1.0, 1.57},
          .metacarpal = 68.12,
      },
      {
          .base = {2.78877821918, 4.0, -23.252105626},
          .forward = {0.0295207858556, -0.148340452932, -0.988495641481},
          .up = {-0.145765270107, 0.977715980076, -0.151075968756},
          .lengths = {44.63, 26.33, 13.4},
          .radius = 8.795,
          .rest = {0.2, 0.0, 0.5, 0.16},
          .lower = {0.0, -0.6, 0.0, 0.0},
          .upper = {1.57, 1.5, 1.0, 1.57},
          .metacarpal = 64.6,
      },
      {
          .base = {-17.447168266, 4.0, -17.2791440615},
          .forward = {-0.121317937368, -0.148340347175, -0.981466810174},
          .up = {-0.216910468316, 0.968834928679, -0.119619102602},
          .lengths = {41.37, 25.65, 13.32},
          .radius = 8.369,
          .rest = {0.2, 0.0, 0.5, 0.16},
          .lower = {0.0, -0.6, 0.0, 0.0},
          .upper = {1.57, 1.5, 1.0, 1.57},
          .metacarpal = 58.0,
      },
      {
          .base = {-35.3374394559, 0.0, -9.72871382551},
          .forward = {-0.259328923438, -0.105851224797, -0.959970847306},
          .up = {-0.353350220937, 0.935459475557, -0.00769356576168},
          .lengths = {32.74, 18.11, 12.29},
          .radius = 7.434,
          .rest = {0.2, 0.0, 0.5, 0.16},
          .lower = {0.0, -0.6, 0.0, 0.0},
          .upper = {1.57, 1.5, 1.0, 1.57},
          .metacarpal = 53.69,
      },
  }};
  // The index isn't checked here: it must be 0 to 4.
  return fingers[finger];
}

FingerGeometryFloat finger_geometry_float(int finger) {
  // Has to come before the lookup, which would read outside the table for such an index.
  if (finger < 0 || finger >= finger_count) {
    fmt::print("finger index: {} is not a valid finger index.\n", finger);
    throw std::runtime_error("Invalid finger index");
  }
  const FingerGeometry& exact = finger_geometry(finger);
  // Filled by position, so the order must be that of the struct's members. Several neighbours
  // share a type, and swapping two of them would still compile. Radius and rest have no place in
  // this struct.
  FingerGeometryFloat result{exact.base.cast<float>(),
                             exact.forward.cast<float>(),
                             exact.up.cast<float>(),
                             exact.lengths.cast<float>(),
                             exact.lower.cast<float>(),
                             exact.upper.cast<float>(),
                             static_cast<float>(exact.metacarpal)};
  // Widens the thumb's flexion from -0.6 to 0.7 into -0.8 to 0.9. An angle allowed here can
  // therefore lie outside the limits of the double table.
  if (finger == 0) {
    result.lower[Flex] = -0.8f;
    result.upper[Flex] = 0.9f;
  }
  return result;
}

const HandModelConstants& hand_model_constants() {
  // The values are the default member initializers in the header.
  static const HandModelConstants constants;
  return constants;
}

}  // namespace zell
