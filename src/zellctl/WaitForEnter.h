// For what the server goes on with until the tool tells it to stop.
#pragma once

// Call it before the server is asked to begin. From then on Ctrl-C and SIGTERM don't end the tool but its input, and so
// the wait for Enter, be it now or later; what has begun is then stopped as ever. The second one ends the tool.
void EndInputOnInterrupt();

// The end of the input counts as Enter, too. `purpose` is what Enter does.
void WaitForEnter(const char* purpose);
