// Functions for clocks.
#include "client/clocks/ClockRebaser.h"
#include "client/exports/ApiCall.h"
#include "foundation/system/Clock.h"

// 0 stands for a failed reading, as there is no result code.
int64_t ZellGetNow(void) {
  return zell::Unthrown(__func__, int64_t{0}, [] { return ZellClockNow(); });
}

// On success the caller owns the object and gives it back through ZellDestroyClockRebaser. If the
// allocation throws, `*rebaser` keeps its old value and the result is eZellResult_InternalError.
eZellResult ZellCreateClockRebaser(ZellClockRebaserHandle* rebaser) {
  return zell::UntracedCall(__func__, [&]() -> eZellResult {
    if (!rebaser) return eZellResult_InvalidArgument;
    *rebaser = new ZellClockRebaser();
    return eZellResult_Success;
  });
}

eZellResult ZellUpdateRebase(ZellClockRebaserHandle rebaser, int64_t source_time, int64_t target_time) {
  return zell::UntracedCall(__func__, [&]() -> eZellResult {
    if (!rebaser) return eZellResult_InvalidArgument;
    rebaser->Update(source_time, target_time);
    return eZellResult_Success;
  });
}

eZellResult ZellRebaseClock(ZellClockRebaserHandle rebaser, int64_t source_time, int64_t* target_time) {
  if (!rebaser || !target_time) return eZellResult_InvalidArgument;
  *target_time = rebaser->Rebase(source_time);
  return eZellResult_Success;
}

// A null handle is fine, since delete ignores it.
void ZellDestroyClockRebaser(ZellClockRebaserHandle rebaser) {
  delete rebaser;
}
