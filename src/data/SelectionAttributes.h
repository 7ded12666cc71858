// The capture settings on which a capture device and the choice of a model agree.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <utility>
#include <vector>

namespace zell {

template <typename T>
struct SelectionAttribute {
  std::vector<T> supported;   // what the device offers
  std::optional<T> selected;  // the value in force
  bool locked = false;        // a hint chose the value; later hints must agree with it
};

struct SelectionAttributes {
  SelectionAttribute<double> frameRate;
  SelectionAttribute<bool> frameSubtraction;
  SelectionAttribute<std::pair<int32_t, int32_t>> resolution;  // width, height
  SelectionAttribute<int32_t> cameraCount;
  SelectionAttribute<bool> immersive;
  SelectionAttribute<std::string> option;  // an optional processing stage of each frame
  SelectionAttribute<bool> ambient;
};

}  // namespace zell
