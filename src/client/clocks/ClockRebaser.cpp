/*
 * Fits a least-squares line to a sliding window of paired readings; each update refits the window,
 * and Rebase evaluates the line relative to the oldest pair.
 */
#include "client/clocks/ClockRebaser.h"

#include "client/clocks/ClockArithmetic.h"
#include "foundation/json/SaturatingCast.h"

void ZellClockRebaser::Update(int64_t source, int64_t target) {
  if (pairs_.size() == 32) pairs_.pop_front();
  pairs_.push_back({source, target});
  Fit();
}

void ZellClockRebaser::Fit() {
  origin_ = pairs_.front();
  const auto x = [this](const Pair& pair) {
    return static_cast<double>(zell::TimeBetween(origin_.source, pair.source));
  };
  const auto y = [this](const Pair& pair) {
    return static_cast<double>(zell::TimeBetween(origin_.target, pair.target));
  };

  double mean_x = 0, mean_y = 0;
  for (const Pair& pair : pairs_) {
    mean_x += x(pair);
    mean_y += y(pair);
  }
  mean_x /= pairs_.size();
  mean_y /= pairs_.size();
  double variance = 0, covariance = 0;
  for (const Pair& pair : pairs_) {
    variance += (x(pair) - mean_x) * (x(pair) - mean_x);
    covariance += (x(pair) - mean_x) * (y(pair) - mean_y);
  }
  // One pair, or pairs with equal sources, have no variance to divide by. With the single pair
  // (5000, 70) both means are 0, so the intercept is 0 and Rebase(8000) gives 70 + 3 = 73.
  slope_ = variance > 0 ? covariance / variance : 0.001;
  intercept_ = mean_y - slope_ * mean_x;
}

int64_t ZellClockRebaser::Rebase(int64_t source) const {
  const double elapsed = static_cast<double>(zell::TimeBetween(origin_.source, source));
  return zell::TimeAfter(origin_.target, zell::SaturatingCast<int64_t>(slope_ * elapsed + intercept_));
}
