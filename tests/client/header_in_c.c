/* The installed header must do for a C compiler that knows no extensions. */
#include <stddef.h>

#include "ZellC.h"

_Static_assert(sizeof(ZellConnectionConfig) == 20, "the library refuses a larger record");

size_t record_sizes_in_c(void) {
  return sizeof(ZellConnectionMessage) + sizeof(ZellImageEvent) + sizeof(ZellTrackingEvent);
}
