// How a failure with a result code of its own travels inside the client library.
#pragma once

#include <exception>

#include "ZellC.h"

namespace zell {

// Never leaves an exported function: ApiCall.h turns it into the function's result.
class api_exception : public std::exception {
 public:
  explicit api_exception(eZellResult result) : result_(result) {}

  eZellResult result() const { return result_; }
  const char* what() const noexcept override { return ""; }

 private:
  eZellResult result_;
};

}  // namespace zell
