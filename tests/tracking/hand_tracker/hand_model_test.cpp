// The shapes of the hand model, and what can be asked of a hand besides its place.
#include <gmock/gmock.h>

#include <functional>
#include <sstream>

#include "foundation/serialization/IArchiveZellSerial.h"
#include "foundation/serialization/OArchiveZellSerial.h"
#include "foundation/streams/StreamAdapters.h"
#include "tests/tracking/hand_tracker/HandScenes.h"
#include "tracking/hand_tracker/HandContact.h"
#include "tracking/hand_tracker/HandPose.h"
#include "tracking/hand_tracker/NonRigidKalman.h"

namespace zell {
namespace {

using Eigen::Matrix3d;
using Eigen::Vector3d;

// One solid of each kind, all around the origin.
struct Solids {
  RadialPoint point;
  Capsule capsule;
  BiCapsule cone;
  Capsoodle finger;
  RoundedRectangle rectangle;
  RadialPolygon<4> polygon;
  RoundedDisk disk;
  // An arc of length pi that bends by pi, so its radius is 1: a half circle from the origin
  // through (1, -1, 0) to (0, -2, 0).
  Noodle noodle{{0, 0, 0}, {1, 0, 0}, {0, 1, 0}, 3.14159265358979, 3.14159265358979, 0};

  Solids() {
    capsule.place({0, 0, 0}, {4, 0, 0});
    // The apex is at the origin and a ball of radius 3 sits at distance 5. The side of the cone
    // touches the ball 4 away from the apex, so it climbs in the direction (0.8, 0.6).
    cone.place({0, 0, 0}, {5, 0, 0}, 3);
    // Segments of 3, 2 and 1 with a right angle at the first joint: along x to (3, 0, 0), then
    // down to the tip at (3, -3, 0).
    finger.build_finger_chain({0, 0, 0}, {1, 0, 0}, {0, 1, 0}, {3, 2, 1}, {1, 1, 1}, 1.5707963267949, 0);
    rectangle.place({0, 0, 0}, {2, 0, 0}, {0, 1, 0});
    // Takes its corners from the rectangle, which must have been placed before.
    polygon = RadialPolygon<4>(rectangle);
    disk.disk_radius = 2;
  }
};

// For a capsule the answer lies on the core line, not on the skin around it. The point beside the
// cone is one unit along the normal (-0.6, 0.8) from (1.6, 1.2). For the disk, (3, 4, 7) drops to
// (3, 4), which is 5 from the centre and is drawn in to the radius 2: (1.2, 1.6).
TEST(RadialSolids, FindTheirNearestPoints) {
  const Solids s;
  const struct {
    const char* name;
    const RadialSolid& solid;
    Vector3d x, nearest;
  } cases[] = {
      {"point", s.point, {1, 2, 3}, {0, 0, 0}},
      {"beside the capsule", s.capsule, {1, 5, 0}, {1, 0, 0}},
      {"behind the capsule", s.capsule, {9, 5, 0}, {4, 0, 0}},
      {"behind the apex", s.cone, {-1, 0, 0}, {0, 0, 0}},
      {"beside the ball", s.cone, {5, 7, 0}, {5, 3, 0}},
      {"beside the cone", s.cone, {1.6 - 0.6, 1.2 + 0.8, 0}, {1.6, 1.2, 0}},
      {"bent joint of the finger", s.finger, {4, 1, 0}, {3, 0, 0}},
      {"tip of the finger", s.finger, {3, -9, 0}, {3, -3, 0}},
      {"above the rectangle", s.rectangle, {1, 0.5, 3}, {1, 0.5, 0}},
      {"corner of the rectangle", s.rectangle, {5, -5, 3}, {2, -1, 0}},
      {"above the polygon", s.polygon, {1, 0.5, 3}, {1, 0.5, 0}},
      {"edge of the polygon", s.polygon, {1, 5, 3}, {1, 1, 0}},
      {"rim of the disk", s.disk, {3, 4, 7}, {1.2, 1.6, 0}},
      {"middle of the noodle", s.noodle, {5, -1, 0}, {1, -1, 0}},
      {"end of the noodle", s.noodle, {-5, -3, 0}, {0, -2, 0}},
  };
  for (const auto& c : cases)
    EXPECT_LT((c.solid.closest_point(c.x) - c.nearest).norm(), 1e-9) << c.name << "\n" << c.solid.closest_point(c.x);
}

// A line is a point a and a direction b, which needn't have length 1, as the first case shows. A
// line parallel to the capsule is equally near all along it, and the start of the capsule is
// chosen. The cone and the disk answer with a itself and the origin. The polygon answers with a
// point on its edge even where the line passes through its inside.
TEST(RadialSolids, FindWhereALineIsNearest) {
  const Solids s;
  const struct {
    const char* name;
    const RadialSolid& solid;
    Vector3d a, b, on_line, on_core;
  } cases[] = {
      {"point", s.point, {3, 4, 0}, {0, 2, 0}, {3, 0, 0}, {0, 0, 0}},
      {"across the capsule", s.capsule, {1, 2, 5}, {0, 0, 1}, {1, 2, 0}, {1, 0, 0}},
      {"along the capsule", s.capsule, {9, 2, 0}, {1, 0, 0}, {0, 2, 0}, {0, 0, 0}},
      {"cone", s.cone, {9, 2, 0}, {1, 0, 0}, {9, 2, 0}, {0, 0, 0}},
      {"finger", s.finger, {4, -3, 5}, {0, 0, 1}, {4, -3, 0}, {3, -3, 0}},
      {"through the rectangle", s.rectangle, {1, 0.5, 5}, {0, 0, 1}, {1, 0.5, 0}, {1, 0.5, 0}},
      {"through the polygon", s.polygon, {1, 0.75, 5}, {0, 0, 1}, {1, 0.75, 0}, {1, 1, 0}},
      {"disk", s.disk, {9, 2, 0}, {1, 0, 0}, {9, 2, 0}, {0, 0, 0}},
      {"noodle", s.noodle, {7, -1, 3}, {0, 0, 1}, {7, -1, 0}, {1, -1, 0}},
  };
  for (const auto& c : cases) {
    const LineApproach approach = c.solid.closest_points_to_line(c.a, c.b);
    EXPECT_LT((approach.on_line - c.on_line).norm() + (approach.on_core - c.on_core).norm(), 1e-9) << c.name;
  }
}

TEST(RadialSolids, StayTheSameWhenMoved) {
  const Matrix3d turn = RotationVectorToMatrix<double>({0.5, -1, 0.3});
  const Vector3d offset(10, 20, 30), x(1, 2, 3);
  Solids still, moved;
  const std::pair<RadialSolid*, RadialSolid*> pairs[] = {
      {&still.point, &moved.point},         {&still.capsule, &moved.capsule}, {&still.cone, &moved.cone},
      {&still.finger, &moved.finger},       {&still.disk, &moved.disk},       {&still.noodle, &moved.noodle},
      {&still.rectangle, &moved.rectangle}, {&still.polygon, &moved.polygon}};
  for (const auto& [before, after] : pairs) {
    // Turned first and shifted second, the same order as in turn * x + offset below.
    after->rotate(turn);
    after->translate(offset);
    EXPECT_LT((after->closest_point(turn * x + offset) - (turn * before->closest_point(x) + offset)).norm(), 1e-9);
    if (after == &moved.cone) continue;  // whose sphere leaves out the ball
    const BoundingSphere sphere = after->bounding_sphere();
    // The nearest core points to places far out along the axes are extreme points of the core, and
    // the sphere has to hold them too.
    for (const Vector3d& far : {Vector3d(99, 0, 0), Vector3d(0, -99, 0), Vector3d(0, 0, 99)}) {
      const Vector3d core = after->closest_point(far);
      EXPECT_LE((core - sphere.centre).norm(), sphere.radius + 1e-9);
    }
  }
}

TEST(Finger, ReachesForATarget) {
  Capsoodle finger = Solids().finger;
  // The declarations depend on their order, as up is made from side and forward. It comes out as
  // (0, 1, 0). The target is about 3.7 away, within the finger's length of 6.
  const Vector3d forward(0, 0, -1), side(1, 0, 0), up = side.cross(forward), target(1, -2, -3);
  const auto angles = finger.solve_finger_angles(target, forward, side);
  // Rebuilds the finger from the solved angles: abduction swings forward towards side, then
  // flexion tilts the result away from up. The second vector is tilted by the same angle and so
  // stays perpendicular to the first.
  const Vector3d sideways = std::cos(angles.abduction) * forward + std::sin(angles.abduction) * side;
  finger.build_finger_chain({0, 0, 0}, std::cos(angles.flexion) * sideways - std::sin(angles.flexion) * up,
                            std::sin(angles.flexion) * sideways + std::cos(angles.flexion) * up, {3, 2, 1}, {1, 1, 1},
                            angles.curl, 0);
  EXPECT_LT((finger.tip() - target).norm(), 1e-9);
  // At a distance of 9 the target is out of reach, and the finger just stretches.
  EXPECT_EQ(finger.solve_finger_angles({0, 0, -9}, forward, side).curl, 0);
}

TEST(Finger, PushesPointsToItsSurface) {
  const Capsoodle finger = Solids().finger;
  // The point is half a unit above the axis of the first segment, whose radius is 1, so it starts
  // inside.
  const Vector3d x(1, 0.5, 0), up(0, 1, 0), across(0, 0, 1);
  EXPECT_EQ(finger.closest_segment(x), 0);
  EXPECT_EQ(finger.push_to_surface(x), Vector3d(1, 1, 0));
  // The result is the nearest point of the axis plus the radius along the normal. The old height
  // of 0.5 is gone.
  EXPECT_EQ(finger.push_along_normal(x, across), Vector3d(1, 0, 1));
  EXPECT_EQ(finger.push_along_normal(x, -up), Vector3d(1, -1, 0));
  // The given normal points down while the point lies above the axis, so the normal is flipped and
  // the flip reported.
  const auto push = finger.push_along_either_normal(x, -up);
  EXPECT_TRUE(push.turned);
  EXPECT_EQ(push.point, Vector3d(1, 1, 0));
  // The first segment ends at 3, and the radius adds 1.
  EXPECT_NEAR(finger.support_distance({0, 0, 0}, {1, 0, 0}), 4, 1e-9);
  EXPECT_EQ(finger.segment[0].support_point({2, 0, 0}), Vector3d(4, 0, 0));
}

TEST(HandPose, KnowsOpenAndClosedFingers) {
  const CapsuleHand hand;
  EXPECT_TRUE(closed_finger_params(2).isApprox(FingerParams(1.57, 1.5, 0.5, 0.6437)));
  EXPECT_TRUE(closed_finger_params(0).isApprox(FingerParams(0.8, -0.1, 0.8, 0.6608)));
  EXPECT_TRUE(open_finger_params(0).isApprox(FingerParams(-0.1, 0, 0.1, -0.08)));
  Capsoodle closed, open;
  place_finger_closed(hand, 1, closed);
  place_finger_open(hand, 1, open);
  EXPECT_GT((closed.tip() - open.tip()).norm(), 50);
  EXPECT_NEAR(max_finger_curl(hand), 0.36, 1e-12);
  // The last bend is held between 0 and 0.5 here, and a value inside that range passes unchanged.
  for (const auto& [before, after] : {std::pair(0.7, 0.5), std::pair(-0.2, 0.0), std::pair(0.3, 0.3)})
    EXPECT_EQ(limit_curl_2({0.5, 0, 0.5, before}, 1)[Curl2], after);
  EXPECT_EQ(upper_limits(hand, 4)[Spread], 0.3);
  EXPECT_EQ(lower_limits(hand, 4)[Spread], -0.5);
}

TEST(HandPose, TurnsRawAnglesIntoJoints) {
  const CapsuleHand hand;
  // With all angles at zero the finger is straight, so joint 0 is the base of the metacarpal and
  // joint 4 lies the full length of the finger beyond the knuckle. The function works in floats,
  // hence the tolerance.
  const auto straight = finger_joints_from_raw(Eigen::Vector4f::Zero(), Matrix3d::Identity().cast<float>(),
                                               Eigen::Vector3f::Zero(), 1, 1, 1);
  const Vector3d tip = hand.finger_base_world(1) + finger_geometry(1).lengths.sum() * finger_geometry(1).forward;
  EXPECT_LT((straight[0].cast<double>() - hand.metacarpal_base(1)).norm(), 1e-4);
  EXPECT_LT((straight[4].cast<double>() - tip).norm(), 1e-4);
  // The bad index must be reported in two ways, printed and thrown, so the capture has to start
  // before the call.
  testing::internal::CaptureStdout();
  EXPECT_THROW(finger_geometry_float(-1), std::runtime_error);
  EXPECT_EQ(testing::internal::GetCapturedStdout(), "finger index: -1 is not a valid finger index.\n");
}

TEST(HandPose, BlendsHandsOfOneSide) {
  const CapsuleHand from = left_hand(0.2);
  CapsuleHand to = left_hand(0.8);
  to.translation += Vector3d(10, 0, 0);
  // Multiplied from the right, so the hand turns by 0.4 about its own y axis, and half way is 0.2.
  to.rotation = to.rotation * RotationVectorToMatrix<double>({0, 0.4, 0});
  to.rebuild();
  for (const bool mirror : {false, true}) {
    const CapsuleHand a = mirror ? mirrored(from) : from, b = mirror ? mirrored(to) : to;
    const std::array both = {a, b};
    // The blend at one half and the average of two hands must be the same hand.
    for (const CapsuleHand& middle : {interpolate(a, b, 0.5, 0.5), average(both)}) {
      EXPECT_TRUE(middle.translation.isApprox((a.translation + b.translation) / 2));
      EXPECT_TRUE(middle.rotation.isApprox(a.rotation * RotationVectorToMatrix<double>({0, mirror ? -0.2 : 0.2, 0})) ||
                  middle.rotation.isApprox(a.rotation * RotationVectorToMatrix<double>({0, 0.2, 0})));
      EXPECT_NEAR(middle.finger_params[1][Curl1], 0.5, 1e-9);
    }
  }
  const std::array sides = {from, mirrored(from)};
  // A plain mean would be (0, 300, -20). Zero shows that hands of opposite sides aren't mixed at
  // all.
  EXPECT_EQ(average(sides).translation, Vector3d::Zero());
}

TEST(HandPose, MovesTheSolidsAlong) {
  const Matrix3d turn = RotationVectorToMatrix<double>({0, 1, 0});
  CapsuleHand moved = left_hand();
  // Turning about the wrist leaves the wrist in place, so it moves by exactly the given offset.
  apply_rigid_motion_about(moved, turn, moved.wrist_point_world(), {1, 2, 3});
  // Moving the finished solids must give the same as building them anew from the moved pose.
  CapsuleHand rebuilt = moved;
  rebuilt.rebuild();
  EXPECT_LT(distance(moved, rebuilt, true), 1e-9);
  EXPECT_LT((moved.wrist_point_world() - left_hand().wrist_point_world() - Vector3d(1, 2, 3)).norm(), 1e-9);

  CapsuleHand palm_only = left_hand();
  // With the flags off, the fingers and the forearm stay behind while the palm moves.
  apply_rigid_motion(palm_only, turn, {0, 0, 0}, {false, false, false});
  EXPECT_EQ(palm_only.fingers[1].tip(), left_hand().fingers[1].tip());
  EXPECT_EQ(palm_only.forearm_wrist_end(), left_hand().forearm_wrist_end());
  EXPECT_NE(palm_only.palm.centre, left_hand().palm.centre);

  const CapsuleHand copy = hand_from_palm_pose(Matrix3d::Identity(), {1, 2, 3}, 84.25);
  EXPECT_EQ(copy.scale, 1);
  // Although the rotation passed in is the identity, the hand that comes back is a mirrored one.
  EXPECT_FALSE(copy.has_proper_rotation());
}

TEST(HandContact, KnowsWhatTouchesAHand) {
  const CapsuleHand hand;
  CapsuleHand near = hand, far = hand;
  near.translation = {0, 30, 0};
  far.translation = {0, 300, 0};
  near.rebuild();
  far.rebuild();
  EXPECT_TRUE(touches(hand, near, 1.5) && !touches(hand, far, 1.5));
  EXPECT_NEAR(distance(hand, far, true), 300, 1e-9);
  EXPECT_TRUE(contains_point(hand, hand.fingers[3].tip(), 0.1));
  EXPECT_FALSE(contains_point(hand, {0, 100, 0}, 1));
  EXPECT_TRUE(all_fingers_extended(hand));
  EXPECT_FALSE(fingers_collide(hand));
  EXPECT_TRUE(fingers_collide([&] {
    CapsuleHand crossed = hand;
    // Two fingers in exactly the same place are sure to collide.
    crossed.fingers[1] = crossed.fingers[2];
    return crossed;
  }()));

  CapsuleHand on_arm = hand;
  // The forearm of the first hand covers z from 70 to 320, so the palm at 250 lies on it.
  on_arm.translation = {0, 0, 250};
  on_arm.rebuild();
  EXPECT_TRUE(forearm_overlaps(hand, on_arm, true));
  EXPECT_FALSE(forearm_overlaps(hand, far, false));
  EXPECT_FALSE(forearm_contains_point_pair(hand, 10, 1));
  EXPECT_TRUE(forearm_contains_point_pair(hand, 10, 5));

  const Vector3d above(0, 100, 20), down(0, -1, 0);
  EXPECT_TRUE(line_hits_hand(hand, above, down));
  EXPECT_FALSE(line_hits_hand(hand, above, {1, 0, 0}));
  // Goes in as the longest distance to look and comes back as the distance to the hit. From a
  // height of 100 straight down, 96.25 means that the surface was met at about 3.75.
  double reach = 1000;
  const int nearest = nearest_solid_on_line(hand, above, down, reach, {});
  EXPECT_EQ(nearest, 8);
  EXPECT_NEAR(reach, 96.25, 0.1);
  // A line that meets nothing gives -1 instead of the index of a solid.
  EXPECT_EQ(nearest_solid_on_line(hand, above, {1, 0, 0}, reach, {}), -1);
}

// Writes a value and reads it back into the target. The caller supplies the target because not
// every type here is built without arguments.
template <class T>
T through_archive(const T& value, T target) {
  std::stringstream stream;
  OutputStreamAdapter output(stream);
  OArchiveZellSerial(output).write_root(serializer_of<T>(), &value);
  IArchiveZellSerial(stream).deserialize_into(serializer_of<T>(), &target, nullptr);
  return target;
}

TEST(Serialization, KeepsHandsAndFilters) {
  const CapsuleHand hand = left_hand(0.7);
  EXPECT_LT(distance(hand, through_archive(hand, CapsuleHand()), true), 1e-9);

  NonRigidKalman<28> filter({2, 1, 5}, 50000, 10000, 10000, 0.75, 10000, 0);
  // Copied before the reset, so it has the settings but none of the state. What the copy knows
  // below must have come through the archive.
  const NonRigidKalman<28> empty = filter;
  filter.Reset(hand.translation, hand.rotation, HandMeasurementPoints(hand), 7);
  const NonRigidKalman<28> copy = through_archive(filter, empty);
  EXPECT_EQ(copy.State(), filter.State());
  // Joint 27 is the last of the 28, so a list cut short would show here.
  EXPECT_EQ(copy.Joint(27).State(), filter.Joint(27).State());
  EXPECT_EQ(copy.Time(), 7);
}

}  // namespace
}  // namespace zell
