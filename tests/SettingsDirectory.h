// Where this test program's settings files are. The process looks it up once, maybe for its first log line, so it is
// set before main().
#pragma once

#include <cstdlib>

#include "tests/TemporaryDirectory.h"

inline const TemporaryDirectory settings_directory;
inline const bool settings_directory_is_set = setenv("LIBVESK_CONFIG_DIR", settings_directory.path().c_str(), 1) == 0;
