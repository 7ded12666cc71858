// Ownership of libcbor's counted items.
#pragma once

#include <cbor.h>

#include <memory>

namespace kr {

struct CborRelease {
  void operator()(cbor_item_t* item) const { cbor_decref(&item); }
};
using CborItem = std::unique_ptr<cbor_item_t, CborRelease>;

}  // namespace kr
