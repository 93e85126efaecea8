#pragma once

#include "libkiv_io/error.h"
#include "libkiv_io/list.h"

struct uv_poll_s;

namespace kiv {

// Lets coroutines wait until a descriptor is ready. Must be gone before the descriptor is closed.
//
// Changing what the host watches costs system calls, so a direction stays watched after its wait,
// until it is reported with nobody waiting.
class IoWatcher {
 public:
  enum class Direction { in, out };

  explicit IoWatcher(int descriptor) : descriptor_(descriptor) {}
  ~IoWatcher();

  // Cancellable. After KIV_OK the caller tries its call again, which also tells of any error.
  kiv_sys_result wait(Direction direction);

 private:
  static void on_ready(uv_poll_s* handle, int status, int events);
  int watch(int events);

  int descriptor_;
  uv_poll_s* handle_ = nullptr;  // From the first wait on. The loop frees it, after this is gone.
  int watched_ = 0;
  cd_list readers_;
  cd_list writers_;
};

}  // namespace kiv
