#pragma once

#include "data/ZellRecords.h"

namespace zell {

using HeadPose = ZellHeadPoseEvent;

}  // namespace zell
