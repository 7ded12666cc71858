// The solids around a line: capsules, chains of them and arcs.
#include <algorithm>
#include <cmath>
#include <limits>

#include "tracking/hand_tracker/RadialSolid.h"
#include "tracking/hand_tracker/SolidMath.h"

namespace zell {

using Eigen::AlignedBox3d;
using Eigen::Matrix3d;
using Eigen::Vector3d;

// `axis_w` is derived from `axis` and must change with it, since `closest_point` relies on the
// pair to get a place from 0 to 1. The radius stays as it was.
void Capsule::place(const Vector3d& new_start, const Vector3d& new_axis) {
  start = new_start;
  axis = new_axis;
  axis_w = w_vector(axis);
}

double Capsule::segment_distance2(const Capsule& other) const {
  const Vector3d between = other.start - start;
  const double axes = axis.dot(other.axis);
  const double own = axis.squaredNorm(), others = other.axis.squaredNorm();
  const double own_offset = axis.dot(between), others_offset = other.axis.dot(between);
  const double determinant = axes * axes - own * others;
  // Parallel axes give infinities or NaN; these take an end, too.
  const auto limit = [](double place) { return place < 1 ? std::max(place, 0.0) : 1.0; };
  // These are the nearest places of the two endless lines, as fractions of each axis, then limited
  // to the segments. With axis (2,0,0) from the origin and axis (0,1,0) from (1,1,0) they are 0.5
  // and -1; the latter becomes 0, and the squared distance is 1.
  const double on_own = limit((others_offset * axes - own_offset * others) / determinant);
  const double on_other = limit((others_offset * own - own_offset * axes) / determinant);
  return (start + on_own * axis - other.start - on_other * other.axis).squaredNorm();
}

// The radius is added along the unit direction, so the length of `direction` doesn't matter. At a
// right angle to the axis the start is taken.
Vector3d Capsule::support_point(const Vector3d& direction) const {
  return (axis.dot(direction) > 0 ? end() : start) + radius * direction.normalized();
}

void Capsule::rotate(const Matrix3d& m) {
  rotate_all(m, start, axis, axis_w);
}

Vector3d Capsule::closest_point(const Vector3d& x) const {
  return start + std::clamp((x - start).dot(axis_w), 0.0, 1.0) * axis;
}

LineApproach Capsule::closest_points_to_line(const Vector3d& a, const Vector3d& b) const {
  const Vector3d offset = start - a;
  const double line = b.squaredNorm(), both = b.dot(axis), along_line = offset.dot(b);
  const double determinant = axis.squaredNorm() * line - both * both;
  double place = 0;
  // A line parallel to the axis has no single nearest place, so the start is kept.
  if (determinant != 0) {
    place = (both * along_line - offset.dot(axis) * line) / determinant;
    place = place > 0 ? std::min(place, 1.0) : 0.0;
  }
  // The line's point is worked out from the limited `place`, so it also fits when an end was
  // taken. `b` may have any length but zero.
  return {a + (along_line + both * place) / line * b, start + place * axis};
}

AlignedBox3d Capsule::bounding_box() const {
  return AlignedBox3d(start).extend(end());
}

void BiCapsule::place(const Vector3d& new_start, const Vector3d& new_axis, double new_end_radius) {
  start = new_start;
  axis = new_axis;
  axis_w = w_vector(axis);
  set_end_radius(new_end_radius);
}

void BiCapsule::set_end_radius(double new_end_radius) {
  end_radius = new_end_radius;
  const double length2 = axis.squaredNorm(), radius2 = end_radius * end_radius;
  tangent_len2 = length2 - radius2;
  tangent_radial = std::sqrt(radius2 * tangent_len2 / length2);
  tangent_axial = axis * (tangent_len2 / length2);
}

void BiCapsule::rotate(const Matrix3d& m) {
  rotate_all(m, start, axis, axis_w, tangent_axial);
}

Vector3d BiCapsule::closest_point(const Vector3d& x) const {
  const Vector3d offset = x - start;
  const Vector3d across = (offset - offset.dot(axis_w) * axis).normalized();
  const Vector3d tangent = tangent_axial + tangent_radial * across;
  // The place on the tangent times its squared length: up to 0 the tip is nearest, from
  // `tangent_len2` on it is the end sphere, and between them the side of the cone.
  const double along = offset.dot(tangent);
  if (along <= 0) return start;
  if (along >= tangent_len2) return start + axis + end_radius * (offset - axis).normalized();
  return start + along / tangent_len2 * tangent;
}

LineApproach BiCapsule::closest_points_to_line(const Vector3d& a, const Vector3d&) const {
  return {a, start};
}

AlignedBox3d BiCapsule::bounding_box() const {
  return AlignedBox3d(start).extend(start + axis * (1 + end_radius / axis.norm()));
}

void Capsoodle::build_finger_chain(const Vector3d& start, const Vector3d& direction, const Vector3d& bend,
                                   const Vector3d& lengths, const Vector3d& radii, double angle1, double angle2) {
  // Bends add up along the chain: 30 and 20 degrees put the last segment at 50 degrees from
  // `direction`, away from `bend`. Both vectors must be perpendicular and of length 1 for the
  // lengths to hold.
  const double angles[] = {0, angle1, angle1 + angle2};
  Vector3d joint = start;
  for (int i = 0; i < 3; ++i) {
    segment[i].radius = radii[i];
    segment[i].place(joint, lengths[i] * (std::cos(angles[i]) * direction - std::sin(angles[i]) * bend));
    joint = segment[i].end();
  }
  radius = radii[0];
}

// A segment reaches farthest at one of its ends, so looking at the joints is enough. `direction`
// must have length 1 to match the radius.
double Capsoodle::support_distance(const Vector3d& point, const Vector3d& direction) const {
  double farthest = -std::numeric_limits<double>::infinity();
  for (const Vector3d& joint : points()) farthest = std::max(farthest, direction.dot(joint));
  return farthest - direction.dot(point) + radius;
}

Capsoodle::Nearest Capsoodle::closest_point_with_segment(const Vector3d& x) const {
  Nearest nearest{Vector3d::Zero(), -1};
  double smallest = std::numeric_limits<double>::max();
  for (int i = 0; i < 3; ++i) {
    const Vector3d point = segment[i].closest_point(x);
    const double distance2 = (x - point).squaredNorm();
    // NaN needs its own test, as it would get past the first one. When no segment has a usable
    // distance the index stays -1, which the push methods check before they use it.
    if (distance2 >= smallest || std::isnan(distance2)) continue;
    smallest = distance2;
    nearest = {point, i};
  }
  return nearest;
}

Vector3d Capsoodle::push_to_surface(const Vector3d& x) const {
  const Nearest nearest = closest_point_with_segment(x);
  if (nearest.segment < 0) return x;
  return nearest.point + segment[nearest.segment].radius * (x - nearest.point).normalized();
}

Vector3d Capsoodle::push_along_normal(const Vector3d& x, const Vector3d& normal) const {
  const Nearest nearest = closest_point_with_segment(x);
  if (nearest.segment < 0) return x;
  const Vector3d outward = (x - nearest.point).normalized();
  // Blends from the outward way to the normal as the two part: at 60 degrees each counts half,
  // from 90 degrees on only the normal does.
  const double cosine = std::max(outward.dot(normal), 0.0);
  return nearest.point + segment[nearest.segment].radius * (cosine * outward + (1 - cosine) * normal);
}

Capsoodle::TwoSidedPush Capsoodle::push_along_either_normal(const Vector3d& x, const Vector3d& normal) const {
  const bool turned = (x - closest_point(x)).dot(normal) <= 0;
  return {push_along_normal(x, turned ? Vector3d(-normal) : normal), turned};
}

Capsoodle::FingerAngles Capsoodle::solve_finger_angles(const Vector3d& target, const Vector3d& forward,
                                                       const Vector3d& side) const {
  const double first = segment[0].axis.norm(), rest = segment[1].axis.norm() + segment[2].axis.norm();
  const double along = target.dot(forward), across = target.dot(side);
  // The law of cosines, in the triangle of the first segment, the straight rest and the way to the target.
  const double cosine = (target.squaredNorm() - first * first - rest * rest) / (2 * first * rest);
  // Segments of 3 and 4 with a target 5 away give a cosine of 0, so a curl of 90 degrees. A target
  // out of reach is clamped to a straight finger.
  const double curl = std::acos(std::clamp(cosine, -1.0, 1.0));
  const double below = std::atan2(-target.dot(side.cross(forward)), std::hypot(along, across));
  // The curled rest takes the tip off the first segment's line, by 53 degrees in that example, so
  // the first segment has to aim that much higher than the target.
  return {curl, std::atan2(across, along), below - std::atan2(rest * std::sin(curl), first + rest * std::cos(curl))};
}

void Capsoodle::translate(const Vector3d& offset) {
  for (Capsule& part : segment) part.translate(offset);
}

void Capsoodle::rotate(const Matrix3d& m) {
  for (Capsule& part : segment) part.rotate(m);
}

Vector3d Capsoodle::closest_point(const Vector3d& x) const {
  return closest_point_with_segment(x).point;
}

LineApproach Capsoodle::closest_points_to_line(const Vector3d& a, const Vector3d& b) const {
  LineApproach nearest = segment[0].closest_points_to_line(a, b);
  for (int i = 1; i < 3; ++i) {
    const LineApproach candidate = segment[i].closest_points_to_line(a, b);
    if (candidate.squared_distance() < nearest.squared_distance()) nearest = candidate;
  }
  return nearest;
}

AlignedBox3d Capsoodle::bounding_box() const {
  AlignedBox3d box;
  for (const Vector3d& joint : points()) box.extend(joint);
  return box;
}

BoundingSphere Capsoodle::bounding_sphere() const {
  const double outer = std::max(segment[0].axis.norm(), segment[2].axis.norm());
  // From the middle of the middle segment, half of it and the longer outer one reach every joint:
  // lengths of 40, 25 and 20 give 52.5. The radii aren't included.
  return {segment[1].start + 0.5 * segment[1].axis, 0.5 * segment[1].axis.norm() + outer};
}

namespace {
constexpr double smallest_bend = 0.01;  // radians; a straight arc would have no centre
}

Noodle::Noodle(const Vector3d& start, const Vector3d& tangent, const Vector3d& bend, double length, double angle,
               double radius)
    : start(start), tangent(tangent), bend(bend) {
  this->radius = radius;
  const double magnitude = std::max(std::abs(angle), smallest_bend);
  // `set_bend_angle` gets the length back from `arc_radius` and `cos_half`, so both must be set
  // before it is called.
  arc_radius = length / magnitude;
  cos_half = std::cos(magnitude / 2);
  set_bend_angle(angle);
}

void Noodle::set_bend_angle(double angle) {
  // Must come before the two fields are overwritten below, so that the arc keeps its length. As
  // acos gives at most pi, the bend has to stay within a full turn.
  const double length = 2 * std::acos(cos_half) * arc_radius;
  const Vector3d outward = angle < 0 ? Vector3d(-bend) : bend;
  const double magnitude = std::max(std::abs(angle), smallest_bend);
  arc_radius = length / magnitude;
  cos_half = std::cos(magnitude / 2);
  sin_half = std::sin(magnitude / 2);
  // The centre lies opposite `outward`, so the arc curves away from it. `arc_mid` points from the
  // centre to the arc's middle and `arc_u` is the tangent there; the ends lie half the bend to
  // either side.
  arc_centre = start - arc_radius * outward;
  arc_u = cos_half * tangent - sin_half * outward;
  arc_mid = sin_half * tangent + cos_half * outward;
}

void Noodle::translate(const Vector3d& offset) {
  start += offset;
  arc_centre += offset;
}

void Noodle::rotate(const Matrix3d& m) {
  rotate_all(m, start, arc_centre, arc_u, arc_mid, tangent, bend);
}

// The arc's point nearest to one that lies there, seen from the arc's centre.
Vector3d Noodle::arc_point(const Vector3d& from_centre) const {
  const double outward = from_centre.dot(arc_mid), along = from_centre.dot(arc_u);
  const double distance = std::hypot(outward, along);
  if (distance == 0) return arc_centre + arc_radius * arc_mid;
  // With a half bend of 60 degrees, a point 3 outward and 4 along passes, as 3 is above 5 * 0.5.
  // Beyond the limit the sign of `along` picks the end, negative for the start.
  if (outward < distance * cos_half)
    return arc_centre + arc_radius * (std::copysign(sin_half, along) * arc_u + cos_half * arc_mid);
  return arc_centre + arc_radius / distance * (along * arc_u + outward * arc_mid);
}

Vector3d Noodle::closest_point(const Vector3d& x) const {
  return arc_point(x - arc_centre);
}

LineApproach Noodle::closest_points_to_line(const Vector3d& a, const Vector3d& b) const {
  // One pass: from the centre to the line, from there to the arc, and from the arc's point back to
  // the line.
  const Vector3d point = arc_point(point_on_line(a, b, arc_centre) - arc_centre);
  return {point_on_line(a, b, point), point};
}

AlignedBox3d Noodle::bounding_box() const {
  return AlignedBox3d(start)
      .extend(arc_centre + arc_radius * arc_mid)
      .extend(arc_centre + arc_radius * (sin_half * arc_u + cos_half * arc_mid));
}

}  // namespace zell
