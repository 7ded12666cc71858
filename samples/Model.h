// The sample model: a network that finds two bright shapes and places a flat hand at each.
#pragma once

#include <string>

namespace samples {

// A model archive. Other models are preferred to this one, unless a hint names its tag "sample".
std::string model_archive();

}  // namespace samples
