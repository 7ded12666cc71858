// Objects that the library shares with applications, which can only hold a plain pointer.
#pragma once

#include <atomic>
#include <cstdint>
#include <utility>

namespace zell {

// Born with one reference, deleted with the last. C++ code holds a Reference instead of counting by hand.
class RefCounter {
 public:
  void AddReference() const { references_.fetch_add(1, std::memory_order_relaxed); }
  void Release() const {
    if (references_.fetch_sub(1, std::memory_order_acq_rel) == 1) delete this;
  }

 protected:
  RefCounter() = default;
  RefCounter(const RefCounter&) = delete;
  RefCounter& operator=(const RefCounter&) = delete;
  virtual ~RefCounter() = default;

 private:
  mutable std::atomic<int64_t> references_{1};
};

// One reference to an object, or none.
template <typename Object>
class Reference {
 public:
  Reference() = default;
  static Reference Adopt(Object* object) {
    return Reference(object);
  }  // takes over a reference that is already counted
  static Reference Share(Object* object) {
    if (object) object->AddReference();
    return Reference(object);
  }
  Reference(const Reference& other) : Reference(Share(other.object_)) {}
  Reference(Reference&& other) noexcept : object_(std::exchange(other.object_, nullptr)) {}
  Reference& operator=(Reference other) noexcept {
    std::swap(object_, other.object_);
    return *this;
  }
  ~Reference() {
    if (object_) object_->Release();
  }

  Object* get() const { return object_; }
  Object* operator->() const { return object_; }
  Object& operator*() const { return *object_; }
  explicit operator bool() const { return object_ != nullptr; }
  Object* Detach() { return std::exchange(object_, nullptr); }  // the caller releases it

 private:
  explicit Reference(Object* object) : object_(object) {}
  Object* object_ = nullptr;
};

}  // namespace zell
