/*
 * Feeds sixteen-number transforms to ParseDeviceTransform and compares the text of the exception,
 * with an empty text for acceptance. Most cases are a valid transform with a few positions
 * changed, so that one rule is broken at a time.
 */
#include <gtest/gtest.h>

#include "server/handlers/ParseDeviceTransform.h"

namespace zell {
namespace {

std::string fault(std::vector<float> values) {
  try {
    ParseDeviceTransform({values.begin(), values.end()});
    return "";
  } catch (const std::runtime_error& error) {
    return error.what();
  }
}

TEST(ParseDeviceTransform, TakesTurnsAndMovesInMillimetresOnly) {
  // Positions 0, 5 and 10 hold the scale of 0.001, 12 to 14 the move and 15 the closing 1.
  const std::vector<float> good{0.001f, 0, 0, 0, 0, 0.001f, 0, 0, 0, 0, 0.001f, 0, 0, 0.05f, 0.1f, 1};
  const auto with = [&](std::initializer_list<std::pair<size_t, float>> changes) {
    std::vector<float> values = good;
    for (const auto& [position, value] : changes) values[position] = value;
    return values;
  };
  const char* size = "Supplied transform did not contain 16 elements";
  const char* row = "Supplied transform did not have {0, 0, 0, 1} in the bottom row";
  const char* scale = "Supplied transform does not scale from millimetres to metres";
  const char* rotation = "Supplied transform did not have a valid rotation matrix component";
  // The shear keeps the determinant at 1e-9 and so passes the scale rule, but its first two
  // columns are no longer perpendicular. The reflection makes the determinant negative and is
  // reported as a scale fault.
  const struct {
    const char* name;
    std::vector<float> values;
    const char* fault;
  } cases[] = {
      {"identity and a move", good, ""},
      {"quarter turn", with({{0, 0}, {1, 0.001f}, {4, -0.001f}, {5, 0}}), ""},
      {"too short", {1, 2, 3}, size},
      {"bottom row", with({{3, 0.5f}}), row},
      {"not a number", with({{15, NAN}}), row},
      {"metres", with({{0, 1}, {5, 1}, {10, 1}}), scale},
      {"reflection", with({{0, -0.001f}}), scale},
      {"shear", with({{4, 0.001f}}), rotation},
  };
  for (const auto& [name, values, expected] : cases) EXPECT_EQ(fault(values), expected) << name;

  // Position 14 is column 3, row 2, because 3 * 4 + 2 = 14.
  const Matrix4f transform = ParseDeviceTransform({good.begin(), good.end()});
  EXPECT_EQ(transform(2, 3), 0.1f) << "the numbers stand column by column";
}

}  // namespace
}  // namespace zell
