// The shapes of which the hand model is made. Each is a core swept by a sphere: all points within `radius` of the core.
// Lengths are in millimetres.
#pragma once

#include <Eigen/Core>
#include <Eigen/Geometry>
#include <array>

namespace zell {

struct BoundingSphere {
  Eigen::Vector3d centre;
  double radius;
};

// Where a line and a core come closest.
struct LineApproach {
  Eigen::Vector3d on_line, on_core;

  double squared_distance() const { return (on_line - on_core).squaredNorm(); }
};

// Owners hold the shapes by value and never delete them through this base.
class RadialSolid {
 public:
  double radius = 0;

  virtual void translate(const Eigen::Vector3d& offset) = 0;
  virtual void rotate(const Eigen::Matrix3d& m) = 0;  // about the origin
  // These look at the core alone, without the radius around it. The line a + s b has no ends.
  virtual Eigen::Vector3d closest_point(const Eigen::Vector3d& x) const = 0;
  virtual LineApproach closest_points_to_line(const Eigen::Vector3d& a, const Eigen::Vector3d& b) const = 0;
  virtual Eigen::AlignedBox3d bounding_box() const = 0;
  virtual BoundingSphere bounding_sphere() const = 0;

 protected:
  ~RadialSolid() = default;
};

// The core's axis from `start`. Vectors named _w are their namesake divided by its squared length, so that one dot
// product gives the place of a point along it; that of a zero vector is zero.
class Capsule final : public RadialSolid {
 public:
  Eigen::Vector3d start = Eigen::Vector3d::Zero(), axis = Eigen::Vector3d::Zero(), axis_w = Eigen::Vector3d::Zero();

  void place(const Eigen::Vector3d& new_start, const Eigen::Vector3d& new_axis);
  Eigen::Vector3d end() const { return start + axis; }
  // Between the cores. Limits the place on each core by itself, so that skew capsules can seem further apart.
  double segment_distance2(const Capsule& other) const;
  // The solid's farthest point in that direction.
  Eigen::Vector3d support_point(const Eigen::Vector3d& direction) const;

  void translate(const Eigen::Vector3d& offset) override { start += offset; }
  void rotate(const Eigen::Matrix3d& m) override;
  Eigen::Vector3d closest_point(const Eigen::Vector3d& x) const override;
  LineApproach closest_points_to_line(const Eigen::Vector3d& a, const Eigen::Vector3d& b) const override;
  Eigen::AlignedBox3d bounding_box() const override;
  BoundingSphere bounding_sphere() const override { return {start + 0.5 * axis, 0.5 * axis.norm()}; }
};

// A cone from its apex `start` to a ball around the end of the axis.
class BiCapsule final : public RadialSolid {
 public:
  Eigen::Vector3d start = Eigen::Vector3d::Zero(), axis = Eigen::Vector3d::Zero(), axis_w = Eigen::Vector3d::Zero();
  // The tangent from the apex touches the ball at start + tangent_axial + tangent_radial * (a unit vector across).
  Eigen::Vector3d tangent_axial = Eigen::Vector3d::Zero();
  double end_radius = 0, tangent_radial = 0, tangent_len2 = 0;

  // The ball must be smaller than the axis is long.
  void place(const Eigen::Vector3d& new_start, const Eigen::Vector3d& new_axis, double new_end_radius);
  void set_end_radius(double new_end_radius);

  void translate(const Eigen::Vector3d& offset) override { start += offset; }
  void rotate(const Eigen::Matrix3d& m) override;
  Eigen::Vector3d closest_point(const Eigen::Vector3d& x) const override;
  // Does not search: gives a and the apex.
  LineApproach closest_points_to_line(const Eigen::Vector3d& a, const Eigen::Vector3d& b) const override;
  Eigen::AlignedBox3d bounding_box() const override;
  BoundingSphere bounding_sphere() const override { return {start + 0.5 * axis, 0.5 * axis.norm()}; }
};

// A chain of three capsules, each starting where the one before it ends: a finger. `radius` is that of the first.
class Capsoodle final : public RadialSolid {
 public:
  std::array<Capsule, 3> segment;

  // Bends each joint by its angle, in the plane of the two unit vectors and away from `bend`.
  void build_finger_chain(const Eigen::Vector3d& start, const Eigen::Vector3d& direction, const Eigen::Vector3d& bend,
                          const Eigen::Vector3d& lengths, const Eigen::Vector3d& radii, double angle1, double angle2);
  Eigen::Vector3d tip() const { return segment[2].end(); }
  std::array<Eigen::Vector3d, 4> points() const {
    return {segment[0].start, segment[1].start, segment[2].start, tip()};
  }

  // How far the solid reaches beyond the point in the direction of a unit vector.
  double support_distance(const Eigen::Vector3d& point, const Eigen::Vector3d& direction) const;

  struct Nearest {
    Eigen::Vector3d point;  // on the core
    int segment;            // -1 when the distance isn't finite
  };
  Nearest closest_point_with_segment(const Eigen::Vector3d& x) const;
  int closest_segment(const Eigen::Vector3d& x) const { return closest_point_with_segment(x).segment; }

  // These move a point to the surface of the nearest segment: straight away from the core, or leaning towards the unit
  // vector `normal`. The last one takes the side of the normal on which the point lies.
  Eigen::Vector3d push_to_surface(const Eigen::Vector3d& x) const;
  Eigen::Vector3d push_along_normal(const Eigen::Vector3d& x, const Eigen::Vector3d& normal) const;
  struct TwoSidedPush {
    Eigen::Vector3d point;
    bool turned;  // the point lies behind the normal
  };
  TwoSidedPush push_along_either_normal(const Eigen::Vector3d& x, const Eigen::Vector3d& normal) const;

  // How to bend a finger of these lengths so that its tip comes to the target, which is relative to the finger's start.
  // `side` and `forward` are unit vectors; a positive flexion leads away from side x forward.
  struct FingerAngles {
    double curl, abduction, flexion;  // the curl is that of the first joint, with the second one straight
  };
  FingerAngles solve_finger_angles(const Eigen::Vector3d& target, const Eigen::Vector3d& forward,
                                   const Eigen::Vector3d& side) const;

  void translate(const Eigen::Vector3d& offset) override;
  void rotate(const Eigen::Matrix3d& m) override;
  Eigen::Vector3d closest_point(const Eigen::Vector3d& x) const override;
  LineApproach closest_points_to_line(const Eigen::Vector3d& a, const Eigen::Vector3d& b) const override;
  Eigen::AlignedBox3d bounding_box() const override;
  BoundingSphere bounding_sphere() const override;
};

class RoundedRectangle final : public RadialSolid {
 public:
  Eigen::Vector3d centre = Eigen::Vector3d::Zero();
  Eigen::Vector3d half_a = Eigen::Vector3d::Zero(), half_b = Eigen::Vector3d::Zero();  // at right angles
  Eigen::Vector3d half_a_w = Eigen::Vector3d::Zero(), half_b_w = Eigen::Vector3d::Zero();
  Eigen::Vector3d normal = Eigen::Vector3d::Zero();  // unit vector along half_a x half_b

  void place(const Eigen::Vector3d& new_centre, const Eigen::Vector3d& new_half_a, const Eigen::Vector3d& new_half_b);

  void translate(const Eigen::Vector3d& offset) override { centre += offset; }
  void rotate(const Eigen::Matrix3d& m) override;
  Eigen::Vector3d closest_point(const Eigen::Vector3d& x) const override;
  LineApproach closest_points_to_line(const Eigen::Vector3d& a, const Eigen::Vector3d& b) const override;
  Eigen::AlignedBox3d bounding_box() const override;
  BoundingSphere bounding_sphere() const override;
};

// A convex polygon with the corners centre + u axis_u + v axis_v, clockwise when u points right and v up.
template <int N>
class RadialPolygon final : public RadialSolid {
 public:
  Eigen::Vector3d centre = Eigen::Vector3d::Zero();
  Eigen::Vector3d axis_u = Eigen::Vector3d::Zero(), axis_v = Eigen::Vector3d::Zero();
  std::array<Eigen::Vector2d, N> vertex;

  RadialPolygon() { vertex.fill(Eigen::Vector2d::Zero()); }
  explicit RadialPolygon(const RoundedRectangle& rectangle) requires(N == 4);

  Eigen::Vector3d point(const Eigen::Vector2d& uv) const { return centre + uv.x() * axis_u + uv.y() * axis_v; }

  void translate(const Eigen::Vector3d& offset) override { centre += offset; }
  void rotate(const Eigen::Matrix3d& m) override;
  Eigen::Vector3d closest_point(const Eigen::Vector3d& x) const override;
  // Looks at the edges only, also when the line goes through the inside.
  LineApproach closest_points_to_line(const Eigen::Vector3d& a, const Eigen::Vector3d& b) const override;
  Eigen::AlignedBox3d bounding_box() const override;
  BoundingSphere bounding_sphere() const override;
};
extern template class RadialPolygon<4>;
extern template class RadialPolygon<5>;

class RadialPoint final : public RadialSolid {
 public:
  Eigen::Vector3d centre = Eigen::Vector3d::Zero();

  void translate(const Eigen::Vector3d& offset) override { centre += offset; }
  void rotate(const Eigen::Matrix3d& m) override { centre = m * centre; }
  Eigen::Vector3d closest_point(const Eigen::Vector3d&) const override { return centre; }
  LineApproach closest_points_to_line(const Eigen::Vector3d& a, const Eigen::Vector3d& b) const override;
  Eigen::AlignedBox3d bounding_box() const override { return Eigen::AlignedBox3d(centre); }
  BoundingSphere bounding_sphere() const override { return {centre, radius}; }
};

class RoundedDisk final : public RadialSolid {
 public:
  Eigen::Vector3d centre = Eigen::Vector3d::Zero(), normal = Eigen::Vector3d::UnitZ();
  double disk_radius = 0;

  void translate(const Eigen::Vector3d& offset) override { centre += offset; }
  void rotate(const Eigen::Matrix3d& m) override;
  Eigen::Vector3d closest_point(const Eigen::Vector3d& x) const override;
  // Does not search: gives a and the centre.
  LineApproach closest_points_to_line(const Eigen::Vector3d& a, const Eigen::Vector3d& b) const override;
  Eigen::AlignedBox3d bounding_box() const override;
  BoundingSphere bounding_sphere() const override { return {centre, disk_radius}; }
};

// A bent stick: a circular arc that starts along `tangent` and keeps its length when it is bent.
class Noodle final : public RadialSolid {
 public:
  Eigen::Vector3d start = Eigen::Vector3d::Zero(), arc_centre = Eigen::Vector3d::Zero();
  Eigen::Vector3d arc_u = Eigen::Vector3d::Zero();    // along the chord
  Eigen::Vector3d arc_mid = Eigen::Vector3d::Zero();  // from the centre to the middle of the arc
  Eigen::Vector3d tangent = Eigen::Vector3d::Zero(), bend = Eigen::Vector3d::Zero();
  double arc_radius = 0, cos_half = 1, sin_half = 0;  // of half the bend angle

  // The arc turns away from the unit vector `bend` for positive angles; it is never quite straight.
  Noodle(const Eigen::Vector3d& start, const Eigen::Vector3d& tangent, const Eigen::Vector3d& bend, double length,
         double angle, double radius);
  void set_bend_angle(double angle);

  void translate(const Eigen::Vector3d& offset) override;
  void rotate(const Eigen::Matrix3d& m) override;
  Eigen::Vector3d closest_point(const Eigen::Vector3d& x) const override;
  LineApproach closest_points_to_line(const Eigen::Vector3d& a, const Eigen::Vector3d& b) const override;
  Eigen::AlignedBox3d bounding_box() const override;
  BoundingSphere bounding_sphere() const override { return {arc_centre + arc_radius * arc_mid, 2 * arc_radius}; }

 private:
  Eigen::Vector3d arc_point(const Eigen::Vector3d& from_centre) const;
};

}  // namespace zell
