#include "libkiv_io/internal/per_process.h"

#include <pthread.h>

#include "libkiv_io/internal/this_thread.h"

namespace kiv {
namespace {

// Most children exec at once, so `fork` takes no lock for them and makes nothing anew.
[[gnu::constructor]] void watch_forks() {
  pthread_atfork(nullptr, nullptr, [] {
    ++forks;
    this_thread = {};
  });
}

}  // namespace
}  // namespace kiv
