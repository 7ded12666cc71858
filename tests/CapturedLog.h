// Catches what the loggers write to standard output and gives the messages without their prefixes.
#pragma once

#include <gtest/gtest.h>

#include <sstream>
#include <string>
#include <vector>

class CapturedLog {
 public:
  CapturedLog() { testing::internal::CaptureStdout(); }
  ~CapturedLog() {
    if (!taken_) testing::internal::GetCapturedStdout();
  }
  CapturedLog(const CapturedLog&) = delete;
  CapturedLog& operator=(const CapturedLog&) = delete;

  // Once; ends the capture.
  std::vector<std::string> messages() {
    taken_ = true;
    std::vector<std::string> messages;
    std::istringstream text(testing::internal::GetCapturedStdout());
    for (std::string line; std::getline(text, line);) {
      const size_t prefix = line.find(":  ");
      messages.push_back(prefix == std::string::npos ? line : line.substr(prefix + 3));
    }
    return messages;
  }

 private:
  bool taken_ = false;
};
