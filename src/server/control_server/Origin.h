#pragma once

#include <string>

// Whether a handshake with this Origin header may open the control channel. Browsers send the header for every page, so
// this keeps foreign pages out; programs send none. Pages of this machine may come in.
bool is_local_origin(const std::string& origin);
