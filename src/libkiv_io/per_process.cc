#include "libkiv_io/per_process.h"

#include <pthread.h>

#include "libkiv_io/internal/this_thread.h"

namespace kiv {

constinit std::atomic<unsigned> forks = 0;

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
