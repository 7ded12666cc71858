// Collects the frames that a model with frame subtraction looks at together.
#pragma once

#include <cstdint>
#include <memory>
#include <utility>
#include <vector>

#include "data/ImageFrame.h"

namespace zell {

// A lit frame between two dark ones. The dark frame that ends one set begins the next.
class FrameSet {
 public:
  using Frame = std::shared_ptr<const ImageFrame>;

  // Ignores a frame that has no place.
  void offer(const Frame& frame, int64_t timestamp) {
    if (!frame->is_dark()) {
      if (lit_) return;
      lit_ = frame;
      lit_timestamp_ = timestamp;
    } else if (!dark_before_) {
      dark_before_ = frame;
    } else if (lit_ && !dark_after_) {
      dark_after_ = frame;
    }
  }

  bool is_complete() const { return dark_after_ != nullptr; }
  std::vector<Frame> frames() const { return {dark_before_, lit_, dark_after_}; }  // of a complete set
  const Frame& lit() const { return lit_; }
  int64_t lit_timestamp() const { return lit_timestamp_; }  // microseconds

  void reset() { *this = {}; }
  void shift() {
    dark_before_ = std::move(dark_after_);
    lit_ = dark_after_ = nullptr;
  }

 private:
  int64_t lit_timestamp_ = 0;
  Frame dark_before_, lit_, dark_after_;
};

}  // namespace zell
