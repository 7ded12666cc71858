// What all metrics have in common: they can be switched off, and on request they keep samples.
#pragma once

#include <atomic>
#include <string>

#include "foundation/json/JsonValue.h"
#include "foundation/threads/Mutex.h"

namespace kr {

// One named measurement. It starts disabled and drops every value then. Any thread may call any operation; the hooks
// and the functions named Impl run with the lock held and must not call the operations that take it.
class Metric {
 public:
  virtual ~Metric() = default;

  virtual void Enable();
  virtual void Disable();  // keeps the value and the samples
  virtual bool IsEnabled() const { return enabled_; }

  virtual zell::JsonValue GetValue();  // an empty object while disabled
  virtual std::string ToString();      // "Disabled" while disabled

 protected:
  virtual void OnEnabled() {}
  virtual void OnDisabled() {}
  virtual zell::JsonValue GetValueImpl() = 0;
  virtual std::string ToStringImpl();

  std::atomic<bool> enabled_{false};
  zell::Mutex mutex_;  // guards the value and the samples
};

// A metric that records values of one type.
template <typename T>
class BaseMetric : public Metric {
 public:
  virtual void Update(T value);

 protected:
  virtual void UpdateImpl(T value) = 0;
};

// A metric that can also keep what it records and sum it up. Outside of sampling, summaries are empty objects.
template <typename T>
class BaseSamplableMetric : public BaseMetric<T> {
 public:
  void Disable() override;  // stops sampling too

  virtual void StartSampling();  // throws while disabled
  virtual void StopSampling();   // keeps the samples
  virtual bool IsSampling() const { return sampling_; }

  virtual zell::JsonValue GetSummary();
  virtual void ClearSamples();
  virtual zell::JsonValue TakeSummary();  // and clears the samples, in one step

 protected:
  virtual void OnSamplingStarted() {}
  virtual void OnSamplingStopped() {}
  virtual zell::JsonValue GetSummaryImpl() = 0;
  virtual void ClearSamplesImpl() = 0;

  std::atomic<bool> sampling_{false};
};

}  // namespace kr
