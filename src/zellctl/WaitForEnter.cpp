#include "zellctl/WaitForEnter.h"

#include <fcntl.h>
#include <unistd.h>

#include <csignal>
#include <iostream>
#include <string>

namespace {

int empty_input = -1;  // set before the handler is

// A read that waits now fails, and one that has yet to begin finds the end.
void end_input(int) {
  ::dup2(empty_input, STDIN_FILENO);
}

}  // namespace

void EndInputOnInterrupt() {
  empty_input = ::open("/dev/null", O_RDONLY | O_CLOEXEC);
  struct sigaction interrupt {};
  interrupt.sa_handler = end_input;
  interrupt.sa_flags = SA_RESETHAND;
  for (const int number : {SIGINT, SIGTERM}) ::sigaction(number, &interrupt, nullptr);
}

void WaitForEnter(const char* purpose) {
  std::cout << "Press 'Enter' to " << purpose << std::endl;
  std::string line;
  std::getline(std::cin, line);
}
