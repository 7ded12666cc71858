#include "tracking/hand_tracker/HandGeometry.h"

#include <fmt/format.h>

#include <cstdio>
#include <stdexcept>

namespace zell {

const FingerGeometry& finger_geometry(int finger) {
  static const std::array<FingerGeometry, finger_count> fingers{{{{19.3382610281, -6.0, 53.168484654},
                                                                  {0.436329113772, 0.0, -0.899787143982},
                                                                  {0.804793943718, 0.447213915513, 0.390264553767},
                                                                  {46.22, 31.57, 16.69},
                                                                  9.375,
                                                                  {0.1, 0.0, 0.5, 0.1},
                                                                  {-0.3, -0.6, 0.0, -0.6},
                                                                  {0.78, 0.7, 1.6, 1.4},
                                                                  0.0},
                                                                 {{23.1812851873, 2.0, -23.1493459317},
                                                                  {0.166044313785, -0.14834045293, -0.974897120667},
                                                                  {0.0249066470677, 0.988936352868, -0.1462345681},
                                                                  {39.78, 22.38, 12.18},
                                                                  8.955,
                                                                  {0.2, 0.0, 0.5, 0.16},
                                                                  {0.0, -0.6, -0.25, 0.0},
                                                                  {1.57, 1.5, 1.0, 1.57},
                                                                  68.12},
                                                                 {{2.78877821918, 4.0, -23.252105626},
                                                                  {0.0295207858556, -0.148340452932, -0.988495641481},
                                                                  {-0.145765270107, 0.977715980076, -0.151075968756},
                                                                  {44.63, 26.33, 13.4},
                                                                  8.795,
                                                                  {0.2, 0.0, 0.5, 0.16},
                                                                  {0.0, -0.6, 0.0, 0.0},
                                                                  {1.57, 1.5, 1.0, 1.57},
                                                                  64.6},
                                                                 {{-17.447168266, 4.0, -17.2791440615},
                                                                  {-0.121317937368, -0.148340347175, -0.981466810174},
                                                                  {-0.216910468316, 0.968834928679, -0.119619102602},
                                                                  {41.37, 25.65, 13.32},
                                                                  8.369,
                                                                  {0.2, 0.0, 0.5, 0.16},
                                                                  {0.0, -0.6, 0.0, 0.0},
                                                                  {1.57, 1.5, 1.0, 1.57},
                                                                  58.0},
                                                                 {{-35.3374394559, 0.0, -9.72871382551},
                                                                  {-0.259328923438, -0.105851224797, -0.959970847306},
                                                                  {-0.353350220937, 0.935459475557, -0.00769356576168},
                                                                  {32.74, 18.11, 12.29},
                                                                  7.434,
                                                                  {0.2, 0.0, 0.5, 0.16},
                                                                  {0.0, -0.6, 0.0, 0.0},
                                                                  {1.57, 1.5, 1.0, 1.57},
                                                                  53.69}}};
  return fingers[finger];
}

FingerGeometryFloat finger_geometry_float(int finger) {
  if (finger < 0 || finger >= finger_count) {
    fmt::print("finger index: {} is not a valid finger index.\n", finger);
    throw std::runtime_error("Invalid finger index");
  }
  const FingerGeometry& exact = finger_geometry(finger);
  FingerGeometryFloat result{exact.base.cast<float>(),
                             exact.forward.cast<float>(),
                             exact.up.cast<float>(),
                             exact.lengths.cast<float>(),
                             exact.lower.cast<float>(),
                             exact.upper.cast<float>(),
                             static_cast<float>(exact.metacarpal)};
  if (finger == 0) {
    result.lower[Flex] = -0.8f;
    result.upper[Flex] = 0.9f;
  }
  return result;
}

const HandModelConstants& hand_model_constants() {
  static const HandModelConstants constants;
  return constants;
}

}  // namespace zell
