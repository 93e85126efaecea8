#pragma once

#include <utility>

#include "platform/unique_fd.h"

namespace Logging {

// Owns a descriptor that a forked child closes at once. The child would go on holding what belongs
// to the parent's open file: its lock, or its port.
class PrivateFd {
 public:
  PrivateFd() = default;
  PrivateFd(Platform::UniqueFd fd) : fd_(std::move(fd)) { Mark(fd_.Get()); }
  PrivateFd(PrivateFd&&) = default;
  PrivateFd& operator=(PrivateFd&& other) {
    Reset();
    fd_ = std::move(other.fd_);
    return *this;
  }
  ~PrivateFd() { Reset(); }

  explicit operator bool() const { return static_cast<bool>(fd_); }
  int Get() const { return fd_.Get(); }
  void Reset() { Platform::UniqueFd(Release()).Reset(); }
  int Release() {
    Unmark(fd_.Get());
    return fd_.Release();
  }

  // For a descriptor that has another owner: it is unmarked before it is closed.
  static void Mark(int fd);
  static void Unmark(int fd);

 private:
  Platform::UniqueFd fd_;
};

}  // namespace Logging
