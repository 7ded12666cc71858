// Comparing texts whatever their case.
#pragma once

#include <string>

namespace zell {

// Only plain letters change, in any locale.
inline std::string lower_case(std::string text) {
  for (char& c : text)
    if (c >= 'A' && c <= 'Z') c = static_cast<char>(c - 'A' + 'a');
  return text;
}

}  // namespace zell
