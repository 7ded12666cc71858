// Maps the times of one clock to another, of which only pairs of readings are known.
#pragma once

#include <cstdint>
#include <deque>

// The straight line that fits the latest 32 pairs best. One thread at a time uses it.
struct ZellClockRebaser {
 public:
  void Update(int64_t source, int64_t target);
  // Before the first pair it divides by 1000, which takes nanoseconds to microseconds.
  int64_t Rebase(int64_t source) const;

 private:
  struct Pair {
    int64_t source, target;
  };
  void Fit();

  std::deque<Pair> pairs_;  // oldest first
  // The line runs through coordinates relative to the oldest pair, where doubles are exact enough.
  Pair origin_{0, 0};
  double slope_ = 0.001;
  double intercept_ = 0;
};
