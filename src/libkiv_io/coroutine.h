// Coroutines: functions with a stack of their own (256 KiB) that take turns on the event loop. One
// gives way only where it waits, so between two waits it has all shared state to itself.
//
// Waits come in up to three kinds, here and in waits.h and locks.h:
//   plain         ends only when what it waits for has happened;
//   _timeout      also ends with KIV_TIMED_OUT after its own limit, and ignores the context;
//   _cancelable   also ends with the state of the coroutine's context, at once if it has to wait
//                 and the context is already cancelled.
// What was waited on may be destroyed as soon as its waits have ended, for whatever cause, even if
// the waiters have not had their turn yet.
#pragma once

#include <cstdint>
#include <functional>
#include <string>

#include "libkiv_io/clock.h"
#include "libkiv_io/context.h"
#include "libkiv_io/error.h"
#include "libkiv_io/ref.h"
#include "platform/export.h"

struct kiv_coroutine;

TRELVIK_EXPORT kiv_coroutine* kiv_co_get(kiv_coroutine* coroutine);
TRELVIK_EXPORT void kiv_co_put(kiv_coroutine* coroutine);
// A handle. Dropping it leaves the coroutine running.
using kiv_co_ref = kiv_ref<kiv_coroutine, kiv_co_get, kiv_co_put>;

// Queues a new coroutine of the current process under `context` (or null), behind all that are
// ready. Event loop only, also from timers and jobs. `body` is destroyed as soon as it has
// returned; an exception that leaves it is fatal.
TRELVIK_EXPORT kiv_co_ref kiv_co_create(kiv_context* context, std::function<int()> body);

// The running coroutine; null on a plain thread and in a timer's or job's callback.
TRELVIK_EXPORT kiv_coroutine* kiv_current_co();
inline bool kiv_in_coroutine() { return kiv_current_co() != nullptr; }

// Names the coroutine for fatal reports.
[[gnu::format(printf, 2, 3)]] TRELVIK_EXPORT void kiv_co_set_name(kiv_coroutine& coroutine,
                                                                  const char* format, ...);

// True once the body has returned, and for no coroutine.
TRELVIK_EXPORT bool kiv_co_is_done(const kiv_co_ref& coroutine);

// Waits for the end of the coroutine and gives what its body returned; 0 at once for none. Works
// late, twice and from several coroutines; the handle may be reset meanwhile.
TRELVIK_EXPORT int kiv_co_join(const kiv_co_ref& coroutine);
// After KIV_OK, `kiv_co_join` gives the result without waiting.
TRELVIK_EXPORT kiv_sys_result kiv_co_join_timeout(const kiv_co_ref& coroutine, std::uint32_t ms);

// Lets every other ready coroutine run first.
TRELVIK_EXPORT void kiv_co_schedule();

// Sleeps for `ms` milliseconds, whatever happens.
TRELVIK_EXPORT void kiv_co_sleep(std::uint32_t ms);

// Sleeps until `kiv_co_wakeup`.
TRELVIK_EXPORT void kiv_co_wait();
// Sleeps until `kiv_co_wakeup` (KIV_OK) or for `ms` milliseconds (KIV_TIMED_OUT).
TRELVIK_EXPORT kiv_sys_result kiv_co_io_wait(std::uint32_t ms);
// The same, ended by the context too. `kiv_co_ctx_state` tells its deadline from the wait's own.
TRELVIK_EXPORT kiv_sys_result kiv_co_io_wait_cancelable(std::uint32_t ms = KIV_NO_TIMEOUT);

// Ends one of the three waits above, or one on a wait queue. Does nothing, and is not remembered,
// if the coroutine is doing anything else. Event loop only.
TRELVIK_EXPORT void kiv_co_wakeup(kiv_coroutine& coroutine);

// What a cancellable wait would end with at once, asked before starting the work to wait for.
inline kiv_sys_result kiv_cancelable_prepare_wait() { return kiv_co_ctx_state(); }
