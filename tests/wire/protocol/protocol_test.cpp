// The bytes are written out by hand, as a peer of another version would send them.
#include <gtest/gtest.h>

#include <string>

#include "wire/protocol/Enumerations.h"

namespace zell::Message {
namespace {

// Takes ints because 0xCE does not fit a signed char and would be a narrowing error in braces.
// Zero bytes survive, as the length comes from the range.
std::string bytes(std::initializer_list<int> values) {
  return {values.begin(), values.end()};
}

Message parsed(const std::string& wire) {
  Message message;
  EXPECT_TRUE(message.ParseFromString(wire));
  return message;
}

TEST(Protocol, EnvelopesOfAnotherProgramParseAndOursLookTheSame) {
  // A policy request of client 7 for device "AB": set 2, clear 4, word 2.
  const std::string wire = bytes({0x08, 100,  0x12, 16,   0x08, 0xCE, 0x01, 0x10, 7,    0xF0, 0x0C, 2,
                                  0xB0, 0x0E, 2,    0xB8, 0x0E, 4,    0x18, 1,    0x2A, 2,    'A',  'B'});
  // Field 3, the request number, moves ahead of the two-byte tags. Tags are varints, low seven
  // bits first: 0xF0, 0x0C is 0x70 + 12 * 128 = 1648, and 1648 / 8 gives field 206.
  const std::string ordered = bytes({0x08, 100, 0x12, 16,   0x08, 0xCE, 0x01, 0x10, 7,    0x18, 1,   0xF0,
                                     0x0C, 2,   0xB0, 0x0E, 2,    0xB8, 0x0E, 4,    0x2A, 2,    'A', 'B'});
  const Message message = parsed(wire);
  EXPECT_EQ(message.type(), MessageKindScope::Request);
  EXPECT_EQ(message.device_serial(), "AB");
  EXPECT_EQ(message.request().type(), RequestTypeScope::Policy);
  EXPECT_EQ(message.request().client_id(), 7u);
  EXPECT_EQ(message.request().request_number(), 1u);
  EXPECT_EQ(message.request().policy_flags(), 2u);
  EXPECT_EQ(message.request().policy_set(), 2u);
  EXPECT_EQ(message.request().policy_clear(), 4u);
  EXPECT_EQ(message.SerializeAsString(), ordered) << "fields go out in the order of their numbers";
  EXPECT_EQ(message.GetTypeName(), "zell.Message.Message");
}

// Parsing fails when a required field is missing, in a nested message too. An enum number the
// schema lacks counts as missing: stage 5 goes to the unknown fields and leaves its own field
// unset.
TEST(Protocol, IncompleteEnvelopesAreRefused) {
  const struct {
    const char* fault;
    std::string wire;
  } cases[] = {
      {"no kind", bytes({0x2A, 1, 'A'})},
      {"kind that does not exist", bytes({0x08, 103})},
      {"request without type", bytes({0x08, 100, 0x12, 2, 0x10, 7})},
      {"response without status", bytes({0x08, 101, 0x1A, 3, 0x08, 0xBB, 0x02})},
      {"ends inside a field", bytes({0x08, 100, 0x12, 9, 0x08})},
      {"dropped frame with unknown stage",
       bytes({0x08, 102, 0x22, 10, 0x08, 0xA5, 0x03, 0xAA, 0x1A, 4, 0x08, 1, 0x10, 5})},
  };
  for (const auto& [fault, wire] : cases) {
    Message message;
    EXPECT_FALSE(message.ParseFromString(wire)) << fault;
  }
}

TEST(Protocol, UnknownFieldsAndValuesSurviveCopyAndRoundTrip) {
  // Pause action 3 does not exist; field 6 of the envelope does not either.
  const std::string wire = bytes({0x08, 100, 0x12, 6, 0x08, 0xDB, 0x01, 0xD8, 0x0D, 3, 0x32, 2, 'h', 'i'});
  const Message message = parsed(wire);
  // The 3 is kept among the unknown fields, so the getter falls back to the default, Pause. Code
  // that acts on the value has to ask has_pipeline_action() first.
  EXPECT_FALSE(message.request().has_pipeline_action());
  EXPECT_EQ(message.request().pipeline_action(), PauseResumeActionScope::Pause);
  Message copy;
  copy.CopyFrom(message);
  EXPECT_EQ(copy.SerializeAsString(), wire);
}

TEST(Protocol, RepeatedNumbersAreReadPackedAndWrittenUnpacked) {
  DeviceTemperature temperature;
  ASSERT_TRUE(temperature.ParseFromString(bytes({0x12, 8, 0, 0, 0x80, 0x3F, 0, 0, 0, 0x40})));
  // The packed form has one tag, 0x12, and 8 bytes for two floats. Written out, each float gets
  // its own tag, 0x15.
  EXPECT_EQ(temperature.SerializeAsString(), bytes({0x15, 0, 0, 0x80, 0x3F, 0x15, 0, 0, 0, 0x40}));
}

// Each line pins numbers, types and signs that a careless change of the schema would move.
TEST(Protocol, FieldsHaveTheirBytes) {
  Value value;
  value.set_int32_value(-1);
  // Zigzag coding maps -1 to 1, a single byte. A plain int32 would take ten bytes for a negative
  // number.
  EXPECT_EQ(value.SerializeAsString(), bytes({0x10, 1}));

  Vector vector;
  vector.set_x(1);
  vector.set_y(2);
  vector.set_z(3);
  vector.set_w(-0.5f);
  EXPECT_EQ(vector.SerializeAsString(),
            bytes({0x0D, 0, 0, 0x80, 0x3F, 0x15, 0, 0, 0, 0x40, 0x1D, 0, 0, 0x40, 0x40, 0x25, 0, 0, 0, 0xBF}));
  Frame frame;
  frame.set_tracking_frame_id(5);
  frame.set_timestamp(6);
  frame.set_frame_id(7);
  frame.set_framerate(1);
  frame.set_device_framerate(2);
  // 5, 6 and 7 go out unchanged, so these fields are not zigzag coded, which would turn 5 into 10.
  EXPECT_EQ(frame.SerializeAsString(),
            bytes({0x08, 5, 0x10, 6, 0x38, 7, 0x95, 0x02, 0, 0, 0x80, 0x3F, 0xBD, 0x02, 0, 0, 0, 0x40}));

  AuthenticateResponse response;
  response.set_connection_flags(1);
  // The call alone makes the empty message present, so it goes out as a tag and a length of 0.
  response.mutable_heartbeat();
  EXPECT_EQ(response.SerializeAsString(), bytes({0x88, 0x01, 1, 0x92, 0x01, 0}));

  // An unset enum is not sent. The reader takes the default from its own schema, so changing a
  // default changes what existing bytes mean.
  EXPECT_EQ(Pointable().kind(), PointableKindScope::Unknown);
  EXPECT_EQ(Device().unused_9(), PerformanceModeScope::Invalid);
  EXPECT_EQ(ImageFrameDescription().unused_2(), ImageVariantScope::Default);
}

TEST(Protocol, EnumerationsAreFoundByTheirBareNames) {
  EXPECT_EQ(PerformanceModeScope::PerformanceMode_Name(PerformanceModeScope::High_Speed), "High_Speed");
  // No enumerator has the number 1, and the name of such a number is the empty string.
  EXPECT_EQ(PolicyFlagScope::PolicyFlag_Name(static_cast<PolicyFlag>(1)), "");
  EventType type;
  EXPECT_TRUE(EventTypeScope::EventType_Parse("IMUReading", &type));
  EXPECT_EQ(type, 432);
  EXPECT_FALSE(EventTypeScope::EventType_Parse("imureading", &type));
  EXPECT_FALSE(RequestTypeScope::RequestType_IsValid(221));
}

}  // namespace
}  // namespace zell::Message
