// What touches the hand model: points, lines, its own fingers and other hands.
#pragma once

#include <Eigen/Core>
#include <span>

#include "tracking/hand_tracker/CapsuleHand.h"

namespace zell {

// `reach` scales the radius of all solids.
bool contains_point(const CapsuleHand& hand, const Eigen::Vector3d& x, double reach);
// Whether any joint, the palm or the forearm of the other hand lies in this one.
bool touches(const CapsuleHand& hand, const CapsuleHand& other, double reach);
bool fingers_collide(const CapsuleHand& hand);
bool all_fingers_extended(const CapsuleHand& hand);
// Mean distance of the same points of two hands.
double distance(const CapsuleHand& a, const CapsuleHand& b, bool with_forearm);
// Whether fingers of the other hand lie around this forearm; when asked, only if the other hand points along it.
bool forearm_overlaps(const CapsuleHand& hand, const CapsuleHand& other, bool check_direction);
// Whether one of the two points half a width beside the origin lies in the forearm.
bool forearm_contains_point_pair(const CapsuleHand& hand, double width, double reach);

// The line a + s b has no ends.
bool line_hits_hand(const CapsuleHand& hand, const Eigen::Vector3d& a, const Eigen::Vector3d& b);
// The solid that the line meets nearest to a, within the distance, which becomes that of the solid. 0 to 9 as in
// CapsuleHand::solid, 10 for the forearm's slab, -1 for none.
int nearest_solid_on_line(const CapsuleHand& hand, const Eigen::Vector3d& a, const Eigen::Vector3d& b, double& distance,
                          std::span<const int> excluded);

}  // namespace zell
