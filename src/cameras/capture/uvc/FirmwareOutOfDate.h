#pragma once

#include <stdexcept>
#include <string>

namespace zell {

// An opened camera runs older firmware than its model requires.
class firmware_out_of_date : public std::runtime_error {
 public:
  firmware_out_of_date(std::string current, std::string required)
      : std::runtime_error("Firmware " + current + " is older than " + required),
        current_(std::move(current)),
        required_(std::move(required)) {}

  const std::string& current() const { return current_; }
  const std::string& required() const { return required_; }

 private:
  std::string current_, required_;
};

}  // namespace zell
