// HandModel as libraries that were compiled ahead of time.
#pragma once

#include "tests/models/HandModel.h"

namespace test_models {

ModelFiles aot_hand_files(const HandModel& model);

}  // namespace test_models
