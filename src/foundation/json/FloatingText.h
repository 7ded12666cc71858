// Floating-point numbers as the JSON writer shows them.
#pragma once

#include <charconv>
#include <string>

namespace zell {

// Notation and precision, as a stream keeps them.
struct FloatingStyle {
  std::chars_format notation = std::chars_format::general;
  int precision = 6;
};

// Appends a finite float or double in the style, with its decimal point always shown. When that text would not read
// back as the same value, the shortest one that does takes its place.
template <typename Floating>
void AppendFloating(std::string& target, Floating value, FloatingStyle style);

}  // namespace zell
