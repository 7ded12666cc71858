// The measures of an average left hand, from which the hand model is built. In its own frame x points to the thumb's
// side, y to the back of the hand and z to the wrist, so that the fingers point along -z. Millimetres and radians.
#pragma once

#include <Eigen/Core>
#include <array>

namespace zell {

// The joint angles of a finger, by index. The spread is a part of the range that the finger has at its flexion.
using FingerParams = Eigen::Vector4d;
enum FingerParam { Curl1, Flex, Spread, Curl2 };

constexpr int finger_count = 5;  // from the thumb to the little finger

struct FingerGeometry {
  Eigen::Vector3d base;         // where the first segment starts: the knuckle, the thumb's first joint
  Eigen::Vector3d forward, up;  // unit vectors at rest; up is the back of the finger
  Eigen::Vector3d lengths;      // of the three segments; the thumb's first is its metacarpal
  double radius;
  FingerParams rest, lower, upper;
  double metacarpal;  // from the base towards the wrist; 0 for the thumb
};

const FingerGeometry& finger_geometry(int finger);

// The same in single precision, but with wider flexion limits for the thumb.
struct FingerGeometryFloat {
  Eigen::Vector3f base, forward, up, lengths;
  Eigen::Vector4f lower, upper;
  float metacarpal;
};

// Throws std::runtime_error for an index that is no finger, and prints it.
FingerGeometryFloat finger_geometry_float(int finger);

struct HandModelConstants {
  std::array<Eigen::Vector2d, 5> palm_vertices{{{-4.24312627907, -11.7261911637},
                                                {-33.8200772381, 0.16205718274},
                                                {-20.8064504633, 59.7741827796},
                                                {17.7441422847, 53.7069100167},
                                                {19.9620595322, -8.25469779885}}};
  double palm_radius = 14;
  Eigen::Vector3d palm_slab_centre{-4.36385750984, 6.5, 31.0111342526};
  Eigen::Vector3d palm_slab_half_a{18.0007987134, 0, -0.31455631997};
  Eigen::Vector3d palm_slab_half_b{-0.455431439337, -6.5, -25.9922600441};
  Eigen::Vector3d palm_heel_start{-21.7602468668, -6.0, 54.8657320766};
  Eigen::Vector3d palm_heel_end{-32.3369904367, 0, 16.1736838566};
  double palm_heel_radius = 13;
  Eigen::Vector3d thumb_base_anchor{10.6378153413, 0, 48.5703714703};
  double thumb_base_end_radius = 20;
  Eigen::Vector3d thumb_link_anchor{26.9392676249, 0, 6.68547379291};
  double thumb_link_radius = 10;
  double thumb_link_start_fraction = 0.15;
  Eigen::Vector3d wrist_point{-7.05809944059, 4.0, 50.0};
  Eigen::Vector3d forward{0, 0, -1}, side{1, 0, 0};
  Eigen::Vector4d arm_lower{-1.7, -0.9, -2.36, -2.36}, arm_upper{1.7, 1.0, 2.36, 2.36};
  double palm_width = 84.25;
};

const HandModelConstants& hand_model_constants();

}  // namespace zell
