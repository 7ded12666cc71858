/*
 * Looks up a marker family of the AprilTag library by name and sets how many wrong bits the
 * detector may correct in it.
 */
#include "tracking/fiducial/TagFamily.h"

#include <apriltag/tag16h5.h>
#include <apriltag/tag25h9.h>
#include <apriltag/tag36h10.h>
#include <apriltag/tag36h11.h>
#include <apriltag/tagCircle21h7.h>
#include <apriltag/tagCircle49h12.h>
#include <apriltag/tagCustom48h12.h>
#include <apriltag/tagStandard41h12.h>
#include <apriltag/tagStandard52h13.h>

#include <algorithm>
#include <array>
#include <stdexcept>
#include <string_view>

namespace kr::fiducial {
namespace {

struct NamedFamily {
  std::string_view name;
  apriltag_family* (*create)();
  void (*destroy)(apriltag_family*);
};

// Each row must pair the create and destroy functions of the same family, since the destroy
// function becomes the deleter of what create returns.
constexpr std::array<NamedFamily, 9> kFamilies{{
    {"Tag16h5", tag16h5_create, tag16h5_destroy},
    {"Tag25h9", tag25h9_create, tag25h9_destroy},
    {"Tag36h10", tag36h10_create, tag36h10_destroy},
    {"Tag36h11", tag36h11_create, tag36h11_destroy},
    {"TagCircle21h7", tagCircle21h7_create, tagCircle21h7_destroy},
    {"TagCircle49h12", tagCircle49h12_create, tagCircle49h12_destroy},
    {"TagCustom48h12", tagCustom48h12_create, tagCustom48h12_destroy},
    {"TagStandard41h12", tagStandard41h12_create, tagStandard41h12_destroy},
    {"TagStandard52h13", tagStandard52h13_create, tagStandard52h13_destroy},
}};

}  // namespace

TagFamily CreateTagFamily(const std::string& name) {
  // Names must match exactly, capitals included: "tag36h11" is not found.
  const auto found =
      std::find_if(kFamilies.begin(), kFamilies.end(), [&](const NamedFamily& family) { return family.name == name; });
  if (found == kFamilies.end()) throw std::runtime_error("Unsupported tag family requested");
  return {found->create(), found->destroy};
}

int CorrectableBits(const apriltag_family& family) {
  // Two bits take gigabytes and many seconds for the largest families.
  constexpr uint32_t kLargeFamily = 20'000;
  // A family of 20,000 codes still gets 2 bits, one of 20,001 gets 1. Tag36h11 with its 587 codes
  // stays at 2.
  return family.ncodes > kLargeFamily ? 1 : 2;
}

}  // namespace kr::fiducial
