/*
 * Blends two tracking frames into one, or carries their motion on when the factor is above 1.
 * InterpolateTrackingFrame mixes the header and pairs hands by id, and InterpolateHand mixes each
 * pair. Palm and arm follow the factor directly, while the digits ride on the palm's motion and
 * add their own movement by a damped factor. Values that can't be mixed, such as ids and flags,
 * are taken whole from one of the two.
 */
#include "client/frames/FrameInterpolation.h"

#include <algorithm>
#include <cmath>
#include <numbers>
#include <span>

#include "client/clocks/ClockArithmetic.h"
#include "foundation/json/SaturatingCast.h"

namespace zell {
namespace {

// The factor isn't limited: 1.5 between 10 and 20 gives 25. Callers whose values have a range must
// clamp the result.
float Mix(float a, float b, float factor) {
  return a + factor * (b - a);
}

ZellVector Mix(const ZellVector& a, const ZellVector& b, float factor) {
  return {Mix(a.x, b.x, factor), Mix(a.y, b.y, factor), Mix(a.z, b.z, factor)};
}

ZellVector MixDirection(const ZellVector& a, const ZellVector& b, float factor) {
  const ZellVector mixed = Mix(a, b, factor);
  const float length = std::sqrt(mixed.x * mixed.x + mixed.y * mixed.y + mixed.z * mixed.z);
  // Opposite directions at a factor of 0.5 cancel out to length 0, which can't be normalized, so
  // the later one is used. Written with a negation, the test catches NaN as well.
  if (!(length > 0)) return b;
  return {mixed.x / length, mixed.y / length, mixed.z / length};
}

// Goes the short way round.
ZellQuaternion MixRotation(const ZellQuaternion& a, const ZellQuaternion& b, float factor) {
  // A quaternion and its negative stand for the same rotation. When the dot product is negative, b
  // is negated so that the blend doesn't take the long way.
  const float sign = a.x * b.x + a.y * b.y + a.z * b.z + a.w * b.w < 0 ? -1.0f : 1.0f;
  const ZellQuaternion mixed{Mix(a.x, sign * b.x, factor), Mix(a.y, sign * b.y, factor), Mix(a.z, sign * b.z, factor),
                             Mix(a.w, sign * b.w, factor)};
  const float length = std::sqrt(mixed.x * mixed.x + mixed.y * mixed.y + mixed.z * mixed.z + mixed.w * mixed.w);
  if (!(length > 0)) return b;
  return {mixed.x / length, mixed.y / length, mixed.z / length, mixed.w / length};
}

// Follows the factor up to the later frame and never passes 1.5, so that fingers don't fly off when the palm's motion
// is carried on beyond it.
float DigitFactor(float factor) {
  // A smooth minimum of the factor and 1.5: 0 gives about -0.001, 1 gives about 0.97, 1.5 gives
  // about 1.33 and 3 gives about 1.499. The bend is gradual, so the fingers slow down without a
  // jerk.
  return 1.5f - 0.25f * std::log(1.0f + std::exp(4.0f * (1.5f - factor)));
}

// A digit moves with the palm, and within the hand at its own pace.
struct DigitMotion {
  ZellVector palm;  // from the earlier to the later frame
  float palm_factor;
  float digit_factor;

  float Move(float a, float b, float palm_step) const {
    // The palm's step is taken out of the digit's own change and added back at the palm's factor.
    // With equal factors this is a plain Mix. For a point going from 0 to 12 while the palm moves
    // 10, factor 2 gives 20 + 1.47 * 2, about 22.9, instead of 24.
    return a + palm_factor * palm_step + digit_factor * (b - a - palm_step);
  }
  ZellVector Move(const ZellVector& a, const ZellVector& b) const {
    return {Move(a.x, b.x, palm.x), Move(a.y, b.y, palm.y), Move(a.z, b.z, palm.z)};
  }
  ZellBone Move(const ZellBone& a, const ZellBone& b) const {
    return {Move(a.start, b.start), Move(a.end, b.end), Mix(a.width, b.width, digit_factor),
            MixRotation(a.rotation, b.rotation, digit_factor)};
  }
  ZellDigit Move(const ZellDigit& a, const ZellDigit& b) const {
    ZellDigit digit;
    digit.digit_index = a.digit_index;
    for (int i = 0; i < 4; ++i) digit.bones[i] = Move(a.bones[i], b.bones[i]);
    // A flag can't be mixed, so it comes from the nearer frame by the damped factor, not by the
    // palm's.
    digit.flag = digit_factor < 0.5f ? a.flag : b.flag;
    return digit;
  }
};

int64_t MixTime(int64_t a, int64_t b, float factor) {
  // Only the difference is turned into a float, because a whole time in microseconds can be too
  // large for a float to hold exactly. Adding 0.5 before floor rounds to the nearest: between 1000
  // and 2001, factor 0.5 gives a step of 501.
  const float step = std::floor(factor * static_cast<float>(TimeBetween(a, b)) + 0.5f);
  // A float outside the range of int64_t can't be converted directly without undefined behaviour,
  // hence the saturating cast.
  return TimeAfter(a, SaturatingCast<int64_t>(step));
}

ZellPalm MixPalm(const ZellPalm& a, const ZellPalm& b, float factor) {
  ZellPalm palm;
  palm.position = Mix(a.position, b.position, factor);
  palm.filtered_position = Mix(a.filtered_position, b.filtered_position, factor);
  palm.velocity = Mix(a.velocity, b.velocity, factor);
  // Directions and the orientation are normalized again after mixing; positions and the velocity
  // are mixed component by component.
  palm.normal = MixDirection(a.normal, b.normal, factor);
  palm.width = Mix(a.width, b.width, factor);
  palm.direction = MixDirection(a.direction, b.direction, factor);
  palm.orientation = MixRotation(a.orientation, b.orientation, factor);
  return palm;
}

}  // namespace

ZellHand InterpolateHand(const ZellHand& earlier, const ZellHand& later, float factor) {
  // A factor of exactly 0.5 counts as nearer to the later frame.
  const ZellHand& nearer = factor < 0.5f ? earlier : later;
  const auto mix_within = [factor](float a, float b, float limit) {
    // Beyond the later frame a mix can leave its range: a confidence going from 0.8 to 1 reaches
    // 1.1 at factor 1.5 and is held at 1.
    return std::clamp(Mix(a, b, factor), 0.0f, limit);
  };
  ZellHand hand;
  hand.id = later.id;
  hand.flags = nearer.flags;
  hand.type = nearer.type;
  hand.confidence = mix_within(earlier.confidence, later.confidence, 1);
  // A falling value carried on could pass below zero, which neither a duration nor the distance
  // may do.
  hand.tracked_time = std::max<int64_t>(0, MixTime(earlier.tracked_time, later.tracked_time, factor));
  hand.distance = std::max(0.0f, Mix(earlier.distance, later.distance, factor));
  hand.angle = mix_within(earlier.angle, later.angle, std::numbers::pi_v<float>);
  hand.ratio_1 = mix_within(earlier.ratio_1, later.ratio_1, 1);
  hand.ratio_2 = mix_within(earlier.ratio_2, later.ratio_2, 1);
  hand.palm = MixPalm(earlier.palm, later.palm, factor);

  const ZellVector& from = earlier.palm.position;
  const ZellVector& to = later.palm.position;
  // The palm's step is the same for all five digits, so it is worked out once. The palm keeps the
  // raw factor, and only the digits get the damped one.
  const DigitMotion motion{{to.x - from.x, to.y - from.y, to.z - from.z}, factor, DigitFactor(factor)};
  for (int i = 0; i < 5; ++i) hand.digits[i] = motion.Move(earlier.digits[i], later.digits[i]);

  hand.arm = {Mix(earlier.arm.start, later.arm.start, factor), Mix(earlier.arm.end, later.arm.end, factor),
              Mix(earlier.arm.width, later.arm.width, factor),
              MixRotation(earlier.arm.rotation, later.arm.rotation, factor)};
  return hand;
}

// output.hands must already point to room for later.hand_count hands, since this function fills
// the array but doesn't set the pointer.
void InterpolateTrackingFrame(const ZellTrackingEvent& earlier, const ZellTrackingEvent& later,
                              ZellTrackingEvent& output, float factor) {
  const ZellTrackingEvent& nearer = factor < 0.5f ? earlier : later;
  output.statistics = nearer.statistics;
  output.frame_id = nearer.frame_id;
  output.tracking_frame_id = nearer.tracking_frame_id;
  output.timestamp = MixTime(earlier.timestamp, later.timestamp, factor);
  // Taken from the later frame even when the earlier one is nearer, because the loop below writes
  // one hand for each of the later frame's.
  output.hand_count = later.hand_count;
  output.frame_rate = Mix(earlier.frame_rate, later.frame_rate, factor);

  const std::span<const ZellHand> earlier_hands(earlier.hands, earlier.hand_count);
  for (uint32_t i = 0; i < later.hand_count; ++i) {
    const ZellHand& hand = later.hands[i];
    // Hands are matched by id, as their places in the array may differ. With ids 4 and 7 before
    // and 7 and 9 after, hand 7 is blended, 9 is copied unchanged and 4 is dropped.
    const auto before = std::find_if(earlier_hands.begin(), earlier_hands.end(),
                                     [&hand](const ZellHand& other) { return other.id == hand.id; });
    output.hands[i] = before == earlier_hands.end() ? hand : InterpolateHand(*before, hand, factor);
  }
}

}  // namespace zell
