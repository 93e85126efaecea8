#include "libkiv_io/log.h"

#include <mutex>
#include <string>

#include "libkiv_io/format.h"

std::atomic<int> __kiv_log_level{KIV_LOG_INFO};

namespace {

struct Sink {
  // Recursive, so that a fatal report from inside the handler still comes out.
  std::recursive_mutex mutex;
  kiv_log_handler handler;
};

// Never destroyed: threads may log while the program exits.
Sink& sink() {
  static Sink& instance = *new Sink;
  return instance;
}

}  // namespace

void kiv_set_log_handler(kiv_log_handler handler) {
  std::lock_guard lock(sink().mutex);
  sink().handler.swap(handler);
}

void kiv_log_write(const kiv_context* context, int level, const char* format, ...) {
  const int saved_errno = errno;
  std::string line = KIV_FORMAT_ARGUMENTS(format);
  if (const char* id = kiv_context_id(context); *id) line = id + (": " + line);
  {
    std::lock_guard lock(sink().mutex);
    if (sink().handler) sink().handler(level, line);
  }
  errno = saved_errno;
}
