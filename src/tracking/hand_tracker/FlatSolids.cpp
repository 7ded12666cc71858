// The solids around a point, a disk, a rectangle or a polygon.
#include <algorithm>
#include <cmath>
#include <limits>

#include "tracking/hand_tracker/RadialSolid.h"
#include "tracking/hand_tracker/SolidMath.h"

namespace zell {

using Eigen::AlignedBox3d;
using Eigen::Matrix3d;
using Eigen::Vector2d;
using Eigen::Vector3d;

// The core is one point, so only the place on the line has to be found.
LineApproach RadialPoint::closest_points_to_line(const Vector3d& a, const Vector3d& b) const {
  return {point_on_line(a, b, centre), centre};
}

void RoundedDisk::rotate(const Matrix3d& m) {
  rotate_all(m, centre, normal);
}

Vector3d RoundedDisk::closest_point(const Vector3d& x) const {
  const Vector3d offset = x - centre;
  const Vector3d in_plane = offset - offset.dot(normal) / normal.squaredNorm() * normal;
  const double distance = in_plane.norm();
  // A place within the disk is kept, one outside is pulled to the rim: a radius of 2 and a
  // distance of 5 scale by 0.4. With a positive radius, a distance of 0 takes the first branch and
  // is never divided by.
  return centre + (disk_radius > distance ? 1 : disk_radius / distance) * in_plane;
}

LineApproach RoundedDisk::closest_points_to_line(const Vector3d& a, const Vector3d&) const {
  return {a, centre};
}

AlignedBox3d RoundedDisk::bounding_box() const {
  // Along each axis the disk reaches its radius times the sine of the angle to the normal; a
  // normal along z gives no reach in z. The max guards the root against a tiny negative from
  // rounding.
  const Vector3d reach = disk_radius * (1 - normal.normalized().array().square()).max(0).sqrt();
  return {centre - reach, centre + reach};
}

// Sets the derived vectors together with the half-axes. Assigning half_a or half_b directly would
// leave them stale, and closest_point() reads half_a_w and half_b_w.
void RoundedRectangle::place(const Vector3d& new_centre, const Vector3d& new_half_a, const Vector3d& new_half_b) {
  centre = new_centre;
  half_a = new_half_a;
  half_b = new_half_b;
  half_a_w = w_vector(half_a);
  half_b_w = w_vector(half_b);
  normal = half_a.cross(half_b).normalized();
}

void RoundedRectangle::rotate(const Matrix3d& m) {
  rotate_all(m, centre, half_a, half_b, half_a_w, half_b_w, normal);
}

Vector3d RoundedRectangle::closest_point(const Vector3d& x) const {
  const Vector3d offset = x - centre;
  // Each dot product is a place in parts of a half-axis: 1.5 and 0.3 become 1 and 0.3. Clamping
  // them separately gives the nearest point as long as the half-axes are at right angles.
  return centre + std::clamp(offset.dot(half_a_w), -1.0, 1.0) * half_a +
         std::clamp(offset.dot(half_b_w), -1.0, 1.0) * half_b;
}

LineApproach RoundedRectangle::closest_points_to_line(const Vector3d& a, const Vector3d& b) const {
  // The line is given by a point a and a direction b, which may have any length.
  const Vector3d direction = b.normalized(), to_line = point_on_line(a, b, centre) - centre;
  // Solves for each half-axis as if their parts across the line were at right angles.
  const auto place = [&](const Vector3d& half) {
    const Vector3d across = half - half.dot(direction) * direction;
    const double length2 = across.squaredNorm();
    // A half-axis almost parallel to the line has no extent across it, so any place along it is as
    // good; 0 avoids dividing by almost nothing.
    return length2 > 1e-10 ? std::clamp(to_line.dot(across) / length2, -1.0, 1.0) : 0.0;
  };
  const Vector3d point = centre + place(half_a) * half_a + place(half_b) * half_b;
  return {point_on_line(a, b, point), point};
}

AlignedBox3d RoundedRectangle::bounding_box() const {
  // Half-axes (3, 0, 0) and (0, 1, 2) reach (3, 1, 2). This is the box of the core, without the
  // rounding radius.
  const Vector3d reach = half_a.cwiseAbs() + half_b.cwiseAbs();
  return {centre - reach, centre + reach};
}

BoundingSphere RoundedRectangle::bounding_sphere() const {
  // Half the diagonal, for half-axes at right angles: lengths 3 and 4 give 5.
  return {centre, std::sqrt(half_a.squaredNorm() + half_b.squaredNorm())};
}

// The corners are in units of the half-axes and run clockwise in u and v. closest_point() depends
// on that order: reversed, it would take the inside for the outside.
template <int N>
RadialPolygon<N>::RadialPolygon(const RoundedRectangle& rectangle) requires(N == 4)
    : centre(rectangle.centre),
      axis_u(rectangle.half_a),
      axis_v(rectangle.half_b),
      vertex{Vector2d(1, 1), Vector2d(1, -1), Vector2d(-1, -1), Vector2d(-1, 1)} {
  radius = rectangle.radius;
}

template <int N>
void RadialPolygon<N>::rotate(const Matrix3d& m) {
  rotate_all(m, centre, axis_u, axis_v);
}

template <int N>
Vector3d RadialPolygon<N>::closest_point(const Vector3d& x) const {
  const Vector2d place((x - centre).dot(axis_u) / axis_u.squaredNorm(),
                       (x - centre).dot(axis_v) / axis_v.squaredNorm());
  // Inside a convex polygon the loop skips every edge, and the projection of x onto the plane
  // remains the answer.
  Vector2d best = place;
  double smallest = std::numeric_limits<double>::max();
  for (int i = 0; i < N; ++i) {
    // The index wraps, so the edge for i = 0 starts at the last vertex and closes the outline.
    const Vector2d &from = vertex[(i + N - 1) % N], edge = vertex[i] - from, offset = place - from;
    if (offset.x() * edge.y() >= offset.y() * edge.x()) continue;  // on the inner side
    const double along = std::clamp(offset.dot(edge) / edge.squaredNorm(), 0.0, 1.0);
    const double distance2 = (offset - along * edge).squaredNorm();
    if (distance2 >= smallest) continue;
    smallest = distance2;
    best = from + along * edge;
  }
  return point(best);
}

template <int N>
LineApproach RadialPolygon<N>::closest_points_to_line(const Vector3d& a, const Vector3d& b) const {
  Vector3d best = centre;
  double smallest = std::numeric_limits<double>::max();
  for (int i = 0; i < N; ++i) {
    Capsule edge;
    const Vector3d from = point(vertex[(i + N - 1) % N]);
    edge.place(from, point(vertex[i]) - from);
    const LineApproach approach = edge.closest_points_to_line(a, b);
    // Of edges equally near, the first one stays.
    if (approach.squared_distance() >= smallest) continue;
    smallest = approach.squared_distance();
    best = approach.on_core;
  }
  return {point_on_line(a, b, best), best};
}

template <int N>
AlignedBox3d RadialPolygon<N>::bounding_box() const {
  AlignedBox3d box;
  for (const Vector2d& corner : vertex) box.extend(point(corner));
  return box;
}

template <int N>
BoundingSphere RadialPolygon<N>::bounding_sphere() const {
  double reach = 0;
  // Measured from centre, so the sphere holds every corner but need not be the smallest.
  for (const Vector2d& corner : vertex) reach = std::max(reach, (point(corner) - centre).norm());
  return {centre, reach};
}

// The templates are defined in this source file, so other files can link only the sizes named
// here; a new N needs its own line.
template class RadialPolygon<4>;
template class RadialPolygon<5>;

}  // namespace zell
