#include "trelvik/logging/host/private_fd.h"

#include <fcntl.h>
#include <pthread.h>

#include <array>
#include <atomic>

namespace Logging {
namespace {

constexpr int kMaxDescriptors = 1 << 16;

// Any thread may fork at any time, so there is no lock.
constinit std::array<std::atomic<bool>, kMaxDescriptors> marks{};
constinit std::atomic<int> marks_end = 0;

[[gnu::constructor]] void CloseInForkedChildren() {
  pthread_atfork(nullptr, nullptr, [] {
    for (int fd = 0; fd < marks_end; ++fd) {
      // The descriptors were copied before the memory, so another thread may have opened this one
      // in between; and closing one that is not there ends the process.
      if (marks[fd].exchange(false) && fcntl(fd, F_GETFD) >= 0) close(fd);
    }
  });
}

}  // namespace

void PrivateFd::Mark(int fd) {
  if (fd < 0 || fd >= kMaxDescriptors) return;
  for (int end = marks_end; end <= fd && !marks_end.compare_exchange_weak(end, fd + 1);) {
  }
  marks[fd] = true;
}

void PrivateFd::Unmark(int fd) {
  if (fd >= 0 && fd < kMaxDescriptors) marks[fd] = false;
}

}  // namespace Logging
