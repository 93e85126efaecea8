#pragma once

#include "trelvik/core/non_copyable.h"

namespace Common {

// Holds anything that has Lock and Unlock until the scope ends:
//
//   const Common::LockGuard lock(mutex_);
template <typename Lockable>
class [[nodiscard]] LockGuard : NonCopyable {
 public:
  explicit LockGuard(Lockable& lockable) : lockable_(lockable) { lockable_.Lock(); }
  ~LockGuard() { lockable_.Unlock(); }

 private:
  Lockable& lockable_;
};

}  // namespace Common
