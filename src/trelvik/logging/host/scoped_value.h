#pragma once

#include <utility>

#include "trelvik/core/non_copyable.h"

namespace Logging {

// Gives a variable another value until the scope ends.
template <class T>
class [[nodiscard]] ScopedValue : Common::NonCopyable {
 public:
  ScopedValue(T& variable, T value)
      : variable_(variable), before_(std::exchange(variable, value)) {}
  ~ScopedValue() { variable_ = before_; }

 private:
  T& variable_;
  T before_;
};

}  // namespace Logging
