#pragma once

#include "tracking/model/Model.h"

namespace zell {

// Whether the stages take images, hand over what the next ones need and end in hands, as far as their metadata files
// tell. A refusal is logged. Stages compiled ahead of time describe themselves only once they are loaded: a model that
// begins with one isn't looked at.
bool ValidStages(const Model& model);

}  // namespace zell
