#include "libkiv_io/internal/io_watcher.h"

#include <uv.h>

#include "libkiv_io/bug.h"
#include "libkiv_io/internal/event_loop.h"

namespace kiv {

IoWatcher::~IoWatcher() {
  // Closing a watcher that was inherited over a `fork` would blind the parent.
  if (!handle_ || handle_->loop != loop().uv()) return;
  on_loop([this] {
    KIV_ASSERT(cd_list_empty(&readers_) && cd_list_empty(&writers_));
    uv_close(reinterpret_cast<uv_handle_t*>(handle_),
             [](uv_handle_t* handle) { delete reinterpret_cast<uv_poll_t*>(handle); });
  });
}

kiv_sys_result IoWatcher::wait(Direction direction) {
  const bool in = direction == Direction::in;
  if (const int status = watch(watched_ | (in ? UV_READABLE : UV_WRITABLE)); status != 0) {
    return kiv_sys_result::failure(-status);
  }
  return suspend(in ? &readers_ : &writers_, {.cancelable = true});
}

// Returns 0 or a negated errno.
int IoWatcher::watch(int events) {
  if (!handle_) {
    auto handle = std::make_unique<uv_poll_t>();
    if (const int status = uv_poll_init(loop().uv(), handle.get(), descriptor_); status != 0)
      return status;
    handle->data = this;
    handle_ = handle.release();
  }
  if (std::exchange(watched_, events) == events) return 0;
  return events == 0 ? uv_poll_stop(handle_) : uv_poll_start(handle_, events, on_ready);
}

void IoWatcher::on_ready(uv_poll_s* handle, int status, int events) {
  IoWatcher& self = *static_cast<IoWatcher*>(handle->data);
  if (status < 0) {
    // The socket has an error, and libuv has stopped watching it: it will not report again.
    self.watched_ = 0;
    wake_all(self.readers_);
    wake_all(self.writers_);
    return;
  }
  int unwanted = 0;
  if ((events & UV_READABLE) && !wake_first(self.readers_)) unwanted |= UV_READABLE;
  if ((events & UV_WRITABLE) && !wake_first(self.writers_)) unwanted |= UV_WRITABLE;
  self.watch(self.watched_ & ~unwanted);
}

}  // namespace kiv
