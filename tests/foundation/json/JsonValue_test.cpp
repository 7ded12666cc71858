// Access to JSON values and their conversions.
#include "foundation/json/JsonValue.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cmath>
#include <limits>

#include "foundation/json/FromString.h"

namespace zell {
namespace {

using Array = JsonValue::Array;
using Hash = JsonValue::Hash;

// Runs the action and hands back the text of what it threw, so one comparison checks both that it
// throws and what it says. Exceptions not derived from std::exception pass through and fail the
// test. A normal return gives "no error", which matches none of the expected texts.
std::string error_of(const std::function<void()>& action) {
  try {
    action();
  } catch (const std::exception& error) {
    return error.what();
  }
  return "no error";
}

TEST(JsonValue, FindsMembersWithoutMakingHashes) {
  JsonValue nothing;
  EXPECT_TRUE(nothing.Get("a").IsNull());
  // Naming a member with operator[] does not turn a null value into a hash; it throws, whereas
  // Get() on the same value gives null.
  EXPECT_EQ(error_of([&] { nothing["a"]; }), "Value is not a hash");

  JsonValue hash = Hash{{"a", 1}, {"list", Array{1, 2}}};
  // On a hash, operator[] adds an absent key with a null value, so this bare statement is enough
  // to make "b" appear in the comparison below.
  hash["b"];
  hash["a"] = 2;
  EXPECT_EQ(hash, JsonValue(Hash{{"a", 2}, {"b", JsonValue()}, {"list", Array{1, 2}}}));
  EXPECT_EQ(hash.Find("missing"), nullptr);
  EXPECT_EQ(hash.Get("list").At(1), 2);
  // The type of the default picks the conversion: the stored integer 2 comes back as the double
  // 2.0.
  EXPECT_EQ(hash.Get("a", 0.5), 2.0);
  EXPECT_EQ(hash.Get("missing", 0.5), 0.5);
  EXPECT_EQ(JsonValue("no hash").Get("a", true), true);
  EXPECT_EQ(error_of([&] { hash.At(0); }), "Not an array");
  EXPECT_EQ(error_of([&] { hash.RequireArray(); }), "Type is not array");
  EXPECT_EQ(error_of([&] { hash.GetArray(); }), "std::exception");
  EXPECT_EQ(error_of([&] { hash.Require("model_name"); }), "Key: 'model_name' not present");
  EXPECT_THROW(hash.Get("list").At(2), std::out_of_range);
}

TEST(JsonValue, CanBeReplacedByAPartOfItself) {
  const JsonValue payload = Hash{{"list", Array{1, "a text that is too long to lie in the value itself"}}};
  JsonValue value = Hash{{"payload", payload}};
  // The right side refers into the value that is being assigned, so the assignment must secure the
  // new content before it destroys the old hash. Otherwise it would copy from members that are
  // already gone.
  value = value["payload"];
  EXPECT_EQ(value, payload);
  value = std::move(value["list"]);
  EXPECT_EQ(value, payload.Get("list"));
}

TEST(JsonValue, ConvertsEveryKind) {
  struct Case {
    JsonValue value;
    bool truth;
    int32_t int32;
    uint32_t uint32;
    int64_t int64;
    uint64_t uint64;
    double number;
  };
  constexpr auto max_uint32 = std::numeric_limits<uint32_t>::max();
  constexpr auto max_uint64 = std::numeric_limits<uint64_t>::max();
  constexpr auto max_int32 = std::numeric_limits<int32_t>::max();
  constexpr auto min_int32 = std::numeric_limits<int32_t>::min();
  constexpr auto max_int64 = std::numeric_limits<int64_t>::max();
  // Integers that do not fit keep their low bits: 0x1'0000'0005 becomes 5, and -1 becomes the
  // largest unsigned number. Doubles lose their fraction and stop at the limits of the target, so
  // -2.7 gives -2 signed and 0 unsigned. Strings go by their leading number, but their truth goes
  // by the exact text: "false" is untrue, "False" is true.
  const Case cases[] = {
      {JsonValue(), false, 0, 0, 0, 0, 0},
      {Array{}, true, 0, 0, 0, 0, 0},
      {JsonValue::Time(std::chrono::seconds(5)), true, 0, 0, 0, 0, 0},
      {true, true, 1, 1, 1, 1, 1},
      {-1, true, -1, max_uint32, -1, max_uint64, -1},
      {int64_t{0x1'0000'0005}, true, 5, 5, 0x1'0000'0005, 0x1'0000'0005, 4294967301.0},
      {-2.7, true, -2, 0, -2, 0, -2.7},
      {1e10, true, max_int32, max_uint32, 10'000'000'000, 10'000'000'000, 1e10},
      {1e30, true, max_int32, max_uint32, max_int64, max_uint64, 1e30},
      {0.0f, false, 0, 0, 0, 0, 0},
      {"", false, 0, 0, 0, 0, 0},
      {"0", false, 0, 0, 0, 0, 0},
      {"false", false, 0, 0, 0, 0, 0},
      {"False", true, 0, 0, 0, 0, 0},
      {"3.9 mm", true, 3, 3, 3, 3, 3.9},
      {"-1", true, -1, max_uint32, -1, max_uint64, -1},
      {"-9999999999", true, min_int32, max_uint32, -9999999999, max_uint64 - 9999999998, -9999999999.0},
  };
  for (const Case& test : cases) {
    SCOPED_TRACE(test.value.ToString());
    EXPECT_EQ(test.value.AsBool(), test.truth);
    EXPECT_EQ(test.value.AsInt32(), test.int32);
    EXPECT_EQ(test.value.AsUInt32(), test.uint32);
    EXPECT_EQ(test.value.AsInt64(), test.int64);
    EXPECT_EQ(test.value.AsUInt64(), test.uint64);
    EXPECT_EQ(test.value.AsDouble(), test.number);
    EXPECT_EQ(test.value.AsFloat(), static_cast<float>(test.number));
  }
  // NaN compares false with both limits, and casting it to an integer is undefined in C++, so it
  // needs a result of its own: zero.
  EXPECT_EQ(JsonValue(std::nan("")).AsInt32(), 0);
  EXPECT_EQ(JsonValue(std::nan("")).AsUInt64(), 0);
}

TEST(JsonValue, GivesRawTextForOtherKindsThanStrings) {
  EXPECT_EQ(JsonValue("a/\"b\"").AsString(), "a/\"b\"");
  EXPECT_EQ(JsonValue(5).AsString(), "5");
  // Strings and keys inside a hash or array lose quotes and escapes here, so this text cannot be
  // parsed back as JSON. The time keeps its quotes.
  EXPECT_EQ(JsonValue(Hash{{"k/", Array{"x\"", 1.5}}, {"t", JsonValue::Time()}}).AsString(),
            "{k/:[x\",1.500000],t:\"1970-01-01T00:00:00Z\"}");
}

TEST(FromString, TakesTheLeadingNumber) {
  EXPECT_EQ(from_string<int>(" 42 "), 42);
  EXPECT_EQ(from_string<int>("4x2"), 4);
  EXPECT_EQ(from_string<int>("+7"), 7);
  EXPECT_EQ(from_string<int>("- 7"), 0);
  EXPECT_EQ(from_string<int>("99999999999999999999999"), std::numeric_limits<int>::max());
  EXPECT_EQ(from_string<unsigned int>("99999999999"), std::numeric_limits<unsigned int>::max());
  // Reading stops at the s, after -.5e1, which is -0.5 times 10.
  EXPECT_EQ(from_string<float>(" -.5e1s"), -5.0f);
  EXPECT_EQ(from_string<float>("1e39"), std::numeric_limits<float>::max());
  // Texts without digits where the number should start give zero, even the words for NaN and
  // infinity that strtod() would accept.
  for (const char* text : {"", "+", "nan", "inf", "-infinity", "e5", "."})
    EXPECT_EQ(from_string<double>(text), 0) << text;
}

}  // namespace
}  // namespace zell
