// zelld: starts the server and runs it until SIGINT or SIGTERM.
#include <sys/resource.h>

#include <csignal>

#include "foundation/log/Logger.h"
#include "foundation/system/ExitRequest.h"
#include "foundation/system/Version.h"
#include "server/main/ServerMain.h"
#include "server/main/StartUp.h"

namespace {

void signal_handler(int) {
  zell::exit_requested = true;
}

// The usual limit is low for the sake of select(), which nothing here calls. With it, an application that leaks
// connections would soon leave no descriptors for models and settings.
void use_all_descriptors() {
  rlimit limit;
  if (getrlimit(RLIMIT_NOFILE, &limit) != 0) return;
  limit.rlim_cur = limit.rlim_max;
  setrlimit(RLIMIT_NOFILE, &limit);
}

}  // namespace

int main(int, char** argv) {
  use_all_descriptors();
  zell::PrepareProcess();
  std::signal(SIGINT, signal_handler);
  std::signal(SIGTERM, signal_handler);
  std::signal(SIGPIPE, SIG_IGN);  // who reads our output may go away
  ZELL_LOG(console, info, "Starting {} Version: {}.{} - {}", argv[0], zell::software_version, zell::build_number,
           zell::build_id);
  try {
    zell::ServerMain server({});
    server.Start();
    bool ended_by_signal = false;
    while (server.IsRunning()) {
      if (zell::exit_requested) {
        ZELL_LOG(console, info, "Signal Exit");
        server.Stop();
        ended_by_signal = true;
      } else {
        server.RunCallbacks();
      }
    }
    ZELL_LOG(console, info, "Finished");
    return ended_by_signal ? 0 : 1;  // else it could not start, or not go on
  } catch (const std::exception& error) {
    ZELL_LOG(console, info, "Exit with exception: {}", error.what());
    if (zell::exit_requested) return 0;  // a load that was given up, as for a camera to start with
    throw;
  }
}
