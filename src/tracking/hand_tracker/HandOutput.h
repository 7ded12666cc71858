// Turns the tracked hands of a frame into the record that leaves the tracker.
#pragma once

#include <Eigen/Core>
#include <array>
#include <cstdint>
#include <vector>

#include "data/FrameInfo.h"
#include "data/HandRecords.h"
#include "tracking/hand_tracker/ImageHandStateV5.h"

// The frame between the hand model and the outgoing record. Millimetres.
namespace FakeProtocol::Message {

struct FrameHand {
  int32_t id;
  Eigen::Vector3f palm_position, direction, palm_velocity, palm_normal;
  Eigen::Vector3f sphere_centre;  // of the ball that the hand could hold
  float sphere_radius;
  uint64_t time_visible;  // microseconds
  bool is_left;
  float confidence, palm_width;
  float pinch_strength, grip_strength, curl_angle, pinch_distance;
  Eigen::Vector3f elbow, wrist;
  float arm_width;
  Eigen::Matrix3d arm_basis;
};

struct FrameFinger {
  int32_t id;  // that of the hand times ten, plus the finger's index
  int32_t hand_id;
  Eigen::Vector3f direction;
  float width, length;
  bool is_extended;
  std::array<Eigen::Vector3f, 5> joints;  // from the base to the tip
  std::array<Eigen::Matrix3d, 4> bone_bases;
};

struct Frame {
  int64_t frame_id = 0, timestamp = 0;
  float frame_rate = 0;
  std::vector<FrameHand> hands;
  std::vector<FrameFinger> extended_fingers, other_fingers;
};

}  // namespace FakeProtocol::Message

namespace zell {

struct HandSphere {
  Eigen::Vector3d centre;
  double radius;
};

// Where the planes across the finger bones come closest to meeting. With parallel bones: the palm and no size.
HandSphere hand_sphere(const CapsuleHand& hand);
// x, y and z of the four bones of a finger, as columns: z points back along the bone, y to the back of the hand. Those
// of a left hand are mirrored.
std::array<Eigen::Matrix3d, 4> bone_bases(const CapsuleHand& hand, int finger);
// Whether the finger is extended, slow to change its mind. Remembers the answer in the snapshot.
bool refresh_extended_flag(HandSnapshot& snapshot, int finger);

void fill_hand(const HandSnapshot& snapshot, FakeProtocol::Message::FrameHand& record);
// Appends the finger to the list where it belongs.
void fill_finger(HandSnapshot& snapshot, FakeProtocol::Message::Frame& frame, int finger);

// At most two hands. The joint lists of the result stay as they are.
void build_output(const FrameInfo& info, float frame_rate, std::vector<HandSnapshot>& hands, kr::TrackingHands& result);

}  // namespace zell
