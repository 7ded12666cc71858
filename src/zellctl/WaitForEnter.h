#pragma once

#include <iostream>
#include <string>

// The end of the input counts as Enter, too. `purpose` is what Enter does.
inline void WaitForEnter(const char* purpose) {
  std::cout << "Press 'Enter' to " << purpose << std::endl;
  std::string line;
  std::getline(std::cin, line);
}
