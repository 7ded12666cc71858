#pragma once

#include <map>
#include <string>

#include "server/control_server/ControlEndpoint.h"

// One answer may stand for all pings that came in together. A read can bring thousands, and each answer is far larger
// in memory than its ping. Belongs to the thread that runs the endpoint.
class PingAnswers {
 public:
  explicit PingAnswers(ControlEndpoint& endpoint) : endpoint_(endpoint) {}

  void answer(const connection_hdl& handle, const std::string& ping);

 private:
  ControlEndpoint& endpoint_;
  std::map<connection_hdl, std::string, std::owner_less<connection_hdl>> unanswered_;  // the last ping of each peer
};
