#pragma once

#include <cstddef>
#include <utility>

// One reference to a record that counts its own through `Get` and `Put`, or none.
template <class T, T* (*Get)(T*), void (*Put)(T*)>
class kiv_ref {
 public:
  kiv_ref() = default;
  kiv_ref(std::nullptr_t) {}
  // Takes a new reference.
  explicit kiv_ref(T* record) : record_(record ? Get(record) : nullptr) {}
  // Takes over a reference that the caller holds.
  static kiv_ref adopt(T* record) {
    kiv_ref ref;
    ref.record_ = record;
    return ref;
  }

  kiv_ref(const kiv_ref& other) : kiv_ref(other.record_) {}
  kiv_ref(kiv_ref&& other) noexcept : record_(other.release()) {}
  kiv_ref& operator=(kiv_ref other) noexcept {
    std::swap(record_, other.record_);
    return *this;
  }
  ~kiv_ref() { reset(); }

  void reset() {
    if (T* record = release()) Put(record);
  }
  // Hands the reference to the caller.
  T* release() { return std::exchange(record_, nullptr); }

  T* get() const { return record_; }
  T& operator*() const { return *record_; }
  T* operator->() const { return record_; }
  explicit operator bool() const { return record_ != nullptr; }
  friend bool operator==(const kiv_ref&, const kiv_ref&) = default;

 private:
  T* record_ = nullptr;
};
