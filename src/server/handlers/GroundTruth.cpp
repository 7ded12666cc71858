#include "server/handlers/GroundTruth.h"

#include <fmt/format.h>

#include <limits>

#include "foundation/json/LowerCase.h"
#include "server/handlers/RequestHandler.h"

namespace zell {
namespace {

constexpr float missing_coordinate = std::numeric_limits<float>::min();

bool is_joint(const JsonValue& joint) {
  if (!joint.IsHash()) return false;
  for (const char* axis : {"x", "y", "z"}) {
    if (joint.Get(axis, missing_coordinate) == missing_coordinate) return false;
  }
  return true;
}

void check_finger(const std::string& name, const JsonValue& finger) {
  if (finger == JsonValue("none")) throw Refusal("Invalid parameters: Missing or malformed " + name);
  for (const std::string joint : {"carp", "meta", "pip", "dip", "tip"}) {
    if (name == "thumb" && joint == "carp") continue;
    if (!is_joint(finger.Get(joint)))
      throw Refusal(fmt::format("Invalid parameters: Missing or malformed {} {}", name, joint));
  }
}

}  // namespace

void CheckGroundTruth(const JsonValue& payload) {
  JsonValue hand = payload;
  if (payload.IsString() && !JsonValue::Parse(payload.AsString(), hand)) hand = JsonValue();

  const std::string chirality = lower_case(hand.Get("chirality", std::string("none")));
  if (chirality != "left" && chirality != "right")
    throw Refusal(fmt::format("Invalid parameter: Chirality: '{}', valid inputs are 'left' or 'right'", chirality));
  for (const std::string finger : {"thumb", "index", "middle", "ring", "pinky"})
    check_finger(finger, hand.Get(finger, JsonValue("none")));
}

}  // namespace zell
