/* Prints where the palms of the tracked hands are, until the given number of frames has come or Ctrl-C is pressed:

     cc palm_positions.c -o palm_positions $(pkg-config --cflags --libs ZellC)
     ./palm_positions [FRAMES] */
#include <ZellC.h>
#include <stdio.h>
#include <stdlib.h>

static void print_palms(const ZellTrackingEvent* frame) {
  for (uint32_t i = 0; i < frame->hand_count; ++i) {
    const ZellHand* hand = &frame->hands[i];
    const ZellVector palm = hand->palm.position;
    printf("%s hand at %.1f %.1f %.1f\n", hand->type == 0 ? "left" : "right", palm.x, palm.y, palm.z);
  }
  fflush(stdout);
}

int main(int argc, char** argv) {
  long frames_left = argc > 1 ? atol(argv[1]) : -1;
  ZellConnectionHandle connection;
  ZellConnectionMessage message;

  eZellResult result = ZellCreateConnection(NULL, &connection);
  if (result == eZellResult_Success) result = ZellOpenConnection(connection);
  if (result != eZellResult_Success) {
    fprintf(stderr, "Can't look for the server: 0x%08X\n", (unsigned)result);
    return 1;
  }

  while (frames_left != 0) {
    /* Also waits for a server that doesn't run yet, and comes back to one that was restarted. */
    if (ZellPollConnection(connection, 100, &message) != eZellResult_Success) continue;
    switch (message.type) {
      case eZellEventType_Connection:
        fprintf(stderr, "Connected\n");
        break;
      case eZellEventType_ConnectionLost:
        fprintf(stderr, "The server is gone\n");
        break;
      case eZellEventType_Tracking:
        print_palms(message.payload);
        if (frames_left > 0) --frames_left;
        break;
    }
  }
  ZellDestroyConnection(connection);
  return 0;
}
