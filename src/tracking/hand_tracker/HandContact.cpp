/*
 * Answers whether points, lines, fingers or a second hand meet the solids of a hand, and how far
 * two hands differ. A point lies in a solid when its distance to the solid's closest point is
 * below the scaled radius; a line hits one when its closest approach is below the plain radius.
 * Hand against hand is tested by sampling points on one and looking for them in the solids of the
 * other, so swapping the two can change the answer. Nothing here alters a hand.
 */
#include "tracking/hand_tracker/HandContact.h"

#include <algorithm>
#include <cmath>
#include <vector>

namespace zell {

using Eigen::Vector3d;

namespace {

// Comparing squares spares the root. With a radius of 10 and a reach of 2, points less than 20
// from the closest point are inside; one at exactly 20 is not.
bool contains(const RadialSolid& solid, const Vector3d& x, double reach) {
  return (x - solid.closest_point(x)).squaredNorm() < std::pow(reach * solid.radius, 2);
}

bool is_on_line(const RadialSolid& solid, const LineApproach& approach) {
  return approach.squared_distance() < solid.radius * solid.radius;
}

// The solids of the hand, then the forearm's slab.
const RadialSolid& solid_or_forearm(const CapsuleHand& hand, int index) {
  // Index solid_count stands for the slab, which is why the loops over a whole hand run up to and
  // including it. The forearm's capsule isn't reached this way.
  return index < CapsuleHand::solid_count ? hand.solid(index) : hand.forearm_slab;
}

std::vector<Vector3d> finger_points(const CapsuleHand& hand) {
  std::vector<Vector3d> points;
  for (const Capsoodle& finger : hand.fingers)
    for (const Vector3d& point : finger.points()) points.push_back(point);
  return points;
}

// distance() pairs the points of two hands by index, so the order here must not depend on the
// pose.
std::vector<Vector3d> compared_points(const CapsuleHand& hand, bool with_forearm) {
  std::vector<Vector3d> points = finger_points(hand);
  points.push_back(hand.translation);
  points.push_back(hand.wrist_point_world());
  for (const Eigen::Vector2d& corner : hand.palm.vertex) points.push_back(hand.palm.point(corner));
  if (with_forearm) {
    // half_b runs towards the wrist, so this point lies up the forearm, as far from its wrist end
    // as the hand's own index finger is long. It makes the arm's direction count in the
    // comparison.
    double index_length = 0;
    for (const Capsule& segment : hand.fingers[1].segment) index_length += segment.axis.norm();
    points.push_back(hand.forearm_wrist_end() - index_length * hand.forearm_slab.half_b.normalized());
  }
  return points;
}

// Samples the start, middle and end of b's core only. For a sample outside a, the test amounts to
// comparing its distance from a's core with the sum of both radii: with radii 9 and 8, a distance
// of 16 collides and 18 doesn't.
bool collide(const Capsule& a, const Capsule& b) {
  for (const double place : {0.0, 0.5, 1.0}) {
    const Vector3d sample = b.start + place * b.axis, core = a.closest_point(sample);
    const Vector3d surface = core + a.radius * (sample - core).normalized();
    if ((sample - surface).norm() < b.radius) return true;
  }
  return false;
}

}  // namespace

bool contains_point(const CapsuleHand& hand, const Vector3d& x, double reach) {
  for (int i = 0; i <= CapsuleHand::solid_count; ++i)
    if (contains(solid_or_forearm(hand, i), x, reach)) return true;
  return false;
}

bool touches(const CapsuleHand& hand, const CapsuleHand& other, double reach) {
  std::vector<Vector3d> points = finger_points(other);
  points.push_back(other.palm.centre);
  for (const Eigen::Vector2d& corner : other.palm.vertex) points.push_back(other.palm.point(corner));
  const RoundedRectangle& arm = other.forearm_slab;
  // Quarter steps from -1 to 1 along half_b, on both edges of the slab, give 18 points.
  for (int step = -4; step <= 4; ++step)
    for (const int side : {1, -1}) points.push_back(arm.centre + side * arm.half_a + 0.25 * step * arm.half_b);
  return std::any_of(points.begin(), points.end(), [&](const Vector3d& x) { return contains_point(hand, x, reach); });
}

bool fingers_collide(const CapsuleHand& hand) {
  // With j above i each pair of fingers is met once, and segments of the same finger are never
  // held against each other.
  for (int i = 0; i < finger_count; ++i)
    for (int j = i + 1; j < finger_count; ++j)
      for (const Capsule& a : hand.fingers[i].segment)
        for (const Capsule& b : hand.fingers[j].segment)
          if (collide(a, b)) return true;
  return false;
}

bool all_fingers_extended(const CapsuleHand& hand) {
  for (int finger = 0; finger < finger_count; ++finger)
    if (!hand.finger_extended(finger)) return false;
  return true;
}

// A root mean square, so large deviations weigh more: distances of 3 and 4 give about 3.54. Both
// lists are built with the same flag, so index i means the same place in each.
double distance(const CapsuleHand& a, const CapsuleHand& b, bool with_forearm) {
  const std::vector<Vector3d> first = compared_points(a, with_forearm), second = compared_points(b, with_forearm);
  double sum = 0;
  for (size_t i = 0; i < first.size(); ++i) sum += (first[i] - second[i]).squaredNorm();
  return std::sqrt(sum / static_cast<double>(first.size()));
}

bool forearm_overlaps(const CapsuleHand& hand, const CapsuleHand& other, bool check_direction) {
  const Vector3d direction = other.rotation * hand_model_constants().forward;
  // 0.7 allows about 45 degrees between the two. The negated comparison also turns away a
  // direction that is NaN.
  if (check_direction && !(hand.forearm_slab.half_b.normalized().dot(direction) > 0.7)) return false;
  const std::vector<Vector3d> points = finger_points(other);
  return std::any_of(points.begin(), points.end(), [&](const Vector3d& x) {
    return contains(hand.forearm_slab, x, 2) || contains(hand.forearm_capsule, x, 2);
  });
}

bool forearm_contains_point_pair(const CapsuleHand& hand, double width, double reach) {
  for (const double x : {0.5 * width, -0.5 * width})
    if (contains(hand.forearm_slab, {x, 0, 0}, reach) || contains(hand.forearm_capsule, {x, 0, 0}, reach)) return true;
  return false;
}

bool line_hits_hand(const CapsuleHand& hand, const Vector3d& a, const Vector3d& b) {
  for (int i = 0; i <= CapsuleHand::solid_count; ++i) {
    const RadialSolid& solid = solid_or_forearm(hand, i);
    if (is_on_line(solid, solid.closest_points_to_line(a, b))) return true;
  }
  return false;
}

// The distance is limit and result in one: starting at 500, solids met at 420 and then 380 leave
// 380. It stays untouched when -1 is returned. As the line has no ends, solids behind a count too.
int nearest_solid_on_line(const CapsuleHand& hand, const Vector3d& a, const Vector3d& b, double& distance,
                          std::span<const int> excluded) {
  int nearest = -1;
  for (int i = 0; i <= CapsuleHand::solid_count; ++i) {
    if (std::find(excluded.begin(), excluded.end(), i) != excluded.end()) continue;
    const RadialSolid& solid = solid_or_forearm(hand, i);
    const LineApproach approach = solid.closest_points_to_line(a, b);
    // Measured to the line's point of closest approach, not to where it enters the solid. Being
    // strict, the comparison below lets the lower index win a tie.
    const double along = (approach.on_line - a).norm();
    if (!is_on_line(solid, approach) || !(along < distance)) continue;
    distance = along;
    nearest = i;
  }
  return nearest;
}

}  // namespace zell
