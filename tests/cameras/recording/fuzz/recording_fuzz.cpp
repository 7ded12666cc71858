// Feeds the .bin2 reader with whole files, and its two inner readers with single samples.
#include <sys/mman.h>
#include <unistd.h>

#include <cstdint>
#include <cstdlib>
#include <stdexcept>
#include <string>

#include "cameras/recording/Bin2Recording.h"
#include "cameras/recording/CborMetaMap.h"
#include "cameras/recording/GrayJpeg.h"

namespace {

// Each input goes in turn through the recording reader, the metadata map and the JPEG decoder.
// attempt() swallows std::runtime_error, the readers' way to refuse bad input. Other exception
// types, crashes and abort() get past it and end the run.
template <typename Read>
void attempt(Read&& read) {
  try {
    read();
  } catch (const std::runtime_error&) {
  }
}

void read_file(const uint8_t* data, size_t size) {
  static const int file = ::memfd_create("recording", 0);
  // One memory file serves all runs; cutting it to 0 first keeps the tail of a longer input out of
  // the next.
  if (::ftruncate(file, 0) != 0 || ::pwrite(file, data, size, 0) != static_cast<ssize_t>(size)) std::abort();
  attempt([] {
    const kr::Bin2Recording recording("/proc/self/fd/" + std::to_string(file));
    if (recording.frames.size() != recording.num_frames) std::abort();
  });
}

void read_metadata(std::span<const uint8_t> sample) {
  attempt([&] {
    const kr::CborMetaMap map(sample);
    for (const char* key : {"a", "b", "head_pose", "extrinsics"}) {
      const kr::MetaField* field = map.find(key);
      if (field == nullptr) continue;
      // Tried one by one, so a refused conversion does not skip the others.
      attempt([&] { field->as_uint32(); });
      attempt([&] { field->as_string(); });
      attempt([&] { field->as_matrix(); });
      attempt([&] { field->as_matrices(); });
    }
  });
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  read_file(data, size);
  read_metadata({data, size});
  attempt([&] { kr::GrayJpegDecoder().decode({data, size}, 16, 16); });
  return 0;
}
