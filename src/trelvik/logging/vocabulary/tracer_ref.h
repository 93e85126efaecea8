#pragma once

#include <utility>

#include "trelvik/logging/vocabulary/records.h"

namespace Logging {

// One counted reference on a tracer, or none.
class TracerRef {
 public:
  TracerRef() = default;
  // Takes a reference of its own.
  TracerRef(_log_tracer_t* tracer) : tracer_(tracer) {
    if (tracer_) tracer_->AddRef(tracer_);
  }
  TracerRef(const TracerRef& other) : TracerRef(other.tracer_) {}
  TracerRef(TracerRef&& other) noexcept : tracer_(std::exchange(other.tracer_, nullptr)) {}
  TracerRef& operator=(TracerRef other) noexcept {
    std::swap(tracer_, other.tracer_);
    return *this;
  }
  ~TracerRef() {
    if (tracer_) tracer_->Release(tracer_);
  }

  // Takes over the caller's reference.
  static TracerRef Adopt(_log_tracer_t* tracer) {
    TracerRef ref;
    ref.tracer_ = tracer;
    return ref;
  }

  _log_tracer_t* get() const { return tracer_; }

 private:
  _log_tracer_t* tracer_ = nullptr;
};

}  // namespace Logging
