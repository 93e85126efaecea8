#include "libkiv_io/bug.h"

#include <cstdio>
#include <cstdlib>
#include <mutex>
#include <utility>

#include "libkiv_io/format.h"
#include "libkiv_io/internal/scheduler.h"
#include "libkiv_io/log.h"

namespace {

struct FatalHandler {
  // Held during the call, so that a second thread's report does not abort in the middle of it.
  std::recursive_mutex mutex;
  std::function<void()> function;
};

// Never destroyed: a report may come while the program exits.
FatalHandler& fatal_handler() {
  static FatalHandler& instance = *new FatalHandler;
  return instance;
}

void call_fatal_handler() {
  std::lock_guard lock(fatal_handler().mutex);
  if (const auto function = std::exchange(fatal_handler().function, nullptr)) function();
}

}  // namespace

void kiv_set_fatal_handler(std::function<void()> handler) {
  std::lock_guard lock(fatal_handler().mutex);
  fatal_handler().function.swap(handler);
}

void kiv_bug_at(const char* file, int line, const char* condition) {
  if (condition) kiv_fatal("bug at %s:%d: %s does not hold", file, line, condition);
  kiv_fatal("bug at %s:%d", file, line);
}

void kiv_fatal(const char* format, ...) {
  std::string text = KIV_FORMAT_ARGUMENTS(format);
  if (const kiv_coroutine* coroutine = kiv_current_co(); coroutine && !coroutine->name.empty()) {
    text += " (in coroutine " + coroutine->name + ")";
  }
  call_fatal_handler();
  // Standard error comes first: the log's handler may be what is broken.
  std::fprintf(stderr, "fatal: %s\n", text.c_str());
  thread_local bool reporting = false;
  if (!std::exchange(reporting, true)) kiv_co_log(KIV_LOG_ERROR, "fatal: %s", text.c_str());
  std::abort();
}
