// Waiting for something to happen: wait queues, events and wait groups. Event loop only; waking
// never switches. coroutine.h explains the kinds of waits.
#pragma once

#include <cstdint>

#include "libkiv_io/coroutine.h"
#include "libkiv_io/list.h"
#include "platform/export.h"

// Coroutines that sleep until somebody has changed what they look at. It remembers no wake-up.
struct kiv_co_waitqueue {
  // A coroutine whose sleep has timed out or was cancelled leaves the queue only at its next turn,
  // and must not find its way back here then.
  ~kiv_co_waitqueue() { cd_list_del_init(&waiters); }

  cd_list waiters;
};

inline bool kiv_co_waitqueue_empty(const kiv_co_waitqueue& queue) {
  return cd_list_empty(&queue.waiters);
}

// Sleeps on the queue until woken.
TRELVIK_EXPORT void kiv_co_waitqueue_wait(kiv_co_waitqueue& queue);
// Sleeps on the queue until woken (KIV_OK) or for `ms` milliseconds (KIV_TIMED_OUT).
TRELVIK_EXPORT kiv_sys_result kiv_co_io_wait_wq(kiv_co_waitqueue& queue, std::uint32_t ms);
// The same, ended by the context too.
TRELVIK_EXPORT kiv_sys_result kiv_co_io_wait_cancelable_wq(kiv_co_waitqueue& queue,
                                                           std::uint32_t ms = KIV_NO_TIMEOUT);

// Wakes those that wait now, in order, and leaves the queue empty.
TRELVIK_EXPORT void kiv_co_waitqueue_wakeup_all(kiv_co_waitqueue& queue);

// The frame of a sleep on a queue, for the running coroutine: add, `kiv_co_wait`, remove.
TRELVIK_EXPORT void kiv_co_waitqueue_add(kiv_co_waitqueue& queue);
TRELVIK_EXPORT void kiv_co_waitqueue_remove();

// Stays signalled until it is reset; waits on a signalled event return at once.
struct kiv_co_event {
  bool signaled = false;
  cd_list waiters;
};

TRELVIK_EXPORT void kiv_co_event_signal(kiv_co_event& event);
inline void kiv_co_event_reset(kiv_co_event& event) { event.signaled = false; }
inline bool kiv_co_event_is_signaled(const kiv_co_event& event) { return event.signaled; }
TRELVIK_EXPORT void kiv_co_event_wait(kiv_co_event& event);
TRELVIK_EXPORT kiv_sys_result kiv_co_event_wait_timeout(kiv_co_event& event, std::uint32_t ms);
TRELVIK_EXPORT kiv_sys_result kiv_co_event_wait_cancelable(kiv_co_event& event);

// Counts work in progress; its waits end when the count is 0.
struct kiv_co_waitgroup {
  explicit kiv_co_waitgroup(int members = 0) : count(members) {}

  int count;
  cd_list waiters;
};

inline void kiv_co_waitgroup_init(kiv_co_waitgroup& group, int count) { group.count = count; }
inline int kiv_co_waitgroup_get_value(const kiv_co_waitgroup& group) { return group.count; }
// A count below 0 is fatal.
TRELVIK_EXPORT void kiv_co_waitgroup_add(kiv_co_waitgroup& group, int change);
inline void kiv_co_waitgroup_done(kiv_co_waitgroup& group) { kiv_co_waitgroup_add(group, -1); }
TRELVIK_EXPORT void kiv_co_waitgroup_wait(kiv_co_waitgroup& group);
TRELVIK_EXPORT kiv_sys_result kiv_co_waitgroup_wait_timeout(kiv_co_waitgroup& group,
                                                            std::uint32_t ms);
