#include "foundation/metrics/Metric.h"

#include <stdexcept>

namespace kr {

void Metric::Enable() {
  if (enabled_) return;
  const zell::MutexLock lock(mutex_);
  enabled_ = true;
  OnEnabled();
}

void Metric::Disable() {
  if (!enabled_) return;
  const zell::MutexLock lock(mutex_);
  enabled_ = false;
  OnDisabled();
}

zell::JsonValue Metric::GetValue() {
  if (!enabled_) return zell::JsonValue::Hash{};
  const zell::MutexLock lock(mutex_);
  return GetValueImpl();
}

std::string Metric::ToString() {
  if (!enabled_) return "Disabled";
  const zell::MutexLock lock(mutex_);
  return ToStringImpl();
}

std::string Metric::ToStringImpl() {
  return GetValueImpl().ToString();
}

template <typename T>
void BaseMetric<T>::Update(T value) {
  if (!this->enabled_) return;
  const zell::MutexLock lock(this->mutex_);
  UpdateImpl(value);
}

template <typename T>
void BaseSamplableMetric<T>::Disable() {
  StopSampling();
  Metric::Disable();
}

template <typename T>
void BaseSamplableMetric<T>::StartSampling() {
  if (!this->enabled_) throw std::logic_error("Samplable Metric is not enabled, cannot start sampling");
  if (sampling_) return;
  const zell::MutexLock lock(this->mutex_);
  sampling_ = true;
  OnSamplingStarted();
}

template <typename T>
void BaseSamplableMetric<T>::StopSampling() {
  if (!sampling_) return;
  const zell::MutexLock lock(this->mutex_);
  sampling_ = false;
  OnSamplingStopped();
}

template <typename T>
zell::JsonValue BaseSamplableMetric<T>::GetSummary() {
  if (!sampling_) return zell::JsonValue::Hash{};
  const zell::MutexLock lock(this->mutex_);
  return GetSummaryImpl();
}

template <typename T>
void BaseSamplableMetric<T>::ClearSamples() {
  if (!sampling_) return;
  const zell::MutexLock lock(this->mutex_);
  ClearSamplesImpl();
}

template <typename T>
zell::JsonValue BaseSamplableMetric<T>::TakeSummary() {
  if (!sampling_) return zell::JsonValue::Hash{};
  const zell::MutexLock lock(this->mutex_);
  auto summary = GetSummaryImpl();
  ClearSamplesImpl();
  return summary;
}

template class BaseMetric<long>;
template class BaseMetric<float>;
template class BaseSamplableMetric<long>;
template class BaseSamplableMetric<float>;

}  // namespace kr
