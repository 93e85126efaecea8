#include "trelvik/core/threads/per_process.h"

#include <pthread.h>

namespace Common {

constinit std::atomic<uint32_t> ForkCount = 0;

namespace {

// Most children exec at once, so `fork` takes no lock for them and makes nothing anew.
[[gnu::constructor]] void CountForks() {
  pthread_atfork(nullptr, nullptr, [] { ++ForkCount; });
}

}  // namespace
}  // namespace Common
