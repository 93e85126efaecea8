// A condition variable that lets coroutines at a scarce resource in strict order of arrival: only
// the first waiter is ever woken.
//
//     kiv_co_fifocond_waiter waiter(fifocond);  // Holds the mutex from here on.
//     do waiter.wait(); while (resource_is_short());
//     take_resource();
//
// Whoever frees some of the resource calls kiv_co_fifocond_signal.
#pragma once

#include "libkiv_io/list.h"
#include "libkiv_io/locks.h"

struct kiv_co_fifocond {
  explicit kiv_co_fifocond(kiv_co_mutex& its_mutex) : mutex(its_mutex) {}

  kiv_co_mutex& mutex;
  cd_list waiters;
};

inline bool kiv_co_fifocond_empty(const kiv_co_fifocond& fifocond) {
  return cd_list_empty(&fifocond.waiters);
}

// Wakes the first waiter, if any. The mutex must be held.
void kiv_co_fifocond_signal(kiv_co_fifocond& fifocond);

class kiv_co_fifocond_waiter {
 public:
  // Locks the mutex. The place in the queue is taken by the first wait.
  explicit kiv_co_fifocond_waiter(kiv_co_fifocond& fifocond);
  // Passes the turn on, if it is this waiter's, and unlocks.
  ~kiv_co_fifocond_waiter();

  // The first call returns as soon as the waiter is first; each later one after another signal.
  void wait();
  // The same; a waiter whose wait has failed keeps its place.
  kiv_sys_result wait_cancelable();

 private:
  friend void kiv_co_fifocond_signal(kiv_co_fifocond& fifocond);

  // Takes a place unless it has one; true if that new place is the first.
  bool enqueue_as_first();
  bool is_first() const { return fifocond_.waiters.next == &link_; }

  kiv_co_fifocond& fifocond_;
  cd_list link_;
  kiv_co_cond turn_;
};
