// Contexts: a tree through which an id for the log, a deadline and a cancellation reach every
// coroutine that works for one purpose. A null context has no id and is never cancelled.
//
// Nothing here switches coroutines. Plain threads may make, cancel, limit, test and release
// contexts too; ids, values and callbacks are changed on the event loop only.
#pragma once

#include <cstdint>
#include <functional>
#include <string>

#include "libkiv_io/error.h"
#include "libkiv_io/ref.h"
#include "platform/export.h"

struct kiv_context;

// Take and drop a reference; both accept null.
TRELVIK_EXPORT kiv_context* kiv_context_get(kiv_context* context);
TRELVIK_EXPORT void kiv_context_put(kiv_context* context);
using kiv_context_ref = kiv_ref<kiv_context, kiv_context_get, kiv_context_put>;

// A new context below `parent` (or null), which it keeps alive. Without an id of its own it has
// its parent's. The child of a cancelled context is born cancelled, for the same cause.
TRELVIK_EXPORT kiv_context_ref kiv_context_alloc(kiv_context* parent, std::string id = {});

// The context's own id, else that of the nearest ancestor with one, else "".
TRELVIK_EXPORT const char* kiv_context_id(const kiv_context* context);
TRELVIK_EXPORT void kiv_context_set_id(kiv_context& context, std::string id);

// True if `ancestor` is `context` or lies above it.
TRELVIK_EXPORT bool kiv_context_is_under(const kiv_context* context, const kiv_context* ancestor);
// The context above `context`, or null.
TRELVIK_EXPORT kiv_context* kiv_context_parent(const kiv_context* context);

// Ends the cancellable waits under this context and all its descendants, now and from now on,
// with KIV_CANCELED. A context that already has a cause keeps it. Accepts null.
TRELVIK_EXPORT void kiv_context_cancel(kiv_context* context);

// Cancels this very context with KIV_TIMED_OUT in `ms` milliseconds, in place of any deadline it
// had. KIV_NO_TIMEOUT takes the deadline away.
TRELVIK_EXPORT void kiv_context_set_timeout(kiv_context& context, std::uint32_t ms);

// KIV_OK, KIV_TIMED_OUT or KIV_CANCELED.
TRELVIK_EXPORT kiv_sys_result kiv_context_state(const kiv_context* context);
inline bool kiv_context_is_canceled(const kiv_context* context) {
  return kiv_context_state(context).failed();
}

// Calls `callback` once on the event loop when the context is cancelled, for whatever cause; at
// once if it already is. The callback must not wait: it starts a coroutine if there is work to do.
TRELVIK_EXPORT void kiv_context_on_cancel(kiv_context& context, std::function<void()> callback);

inline constexpr unsigned KIV_CONTEXT_SLOTS = 4;

// Stores a value. Its `destructor` (or null) runs when it is replaced or the context is freed.
TRELVIK_EXPORT void kiv_context_set_value(kiv_context& context, unsigned slot, void* value,
                                          void (*destructor)(void*));
// The context's own value, else that of the nearest ancestor with one, else null.
TRELVIK_EXPORT void* kiv_context_value(const kiv_context* context, unsigned slot);

// The context of the running coroutine.

// Null outside a coroutine.
TRELVIK_EXPORT kiv_context* kiv_co_ctx();
// Makes `context` (or null) the coroutine's; the coroutine takes a reference of its own.
TRELVIK_EXPORT void kiv_co_set_ctx(kiv_context* context);

// The state of the coroutine's context; KIV_CANCELED too once its process is terminating.
TRELVIK_EXPORT kiv_sys_result kiv_co_ctx_state();
inline bool kiv_co_ctx_is_canceled() { return kiv_co_ctx_state().failed(); }

// Moves the coroutine into a new child of its context that runs out in `ms` milliseconds.
// `origin` is a literal that names the deadline in the trace log.
TRELVIK_EXPORT void kiv_co_ctx_set_timeout_(std::uint32_t ms,
                                            const char* origin = __builtin_FUNCTION());
// Moves the coroutine into a new child of its context that has this id.
[[gnu::format(printf, 1, 2)]] TRELVIK_EXPORT void kiv_co_ctx_id(const char* format, ...);

// Gives the coroutine its present context back at the end of the scope:
//
//     kiv_co_ctx_scope scope;
//     kiv_co_ctx_set_timeout_(30'000);
class kiv_co_ctx_scope {
 public:
  kiv_co_ctx_scope() : saved_(kiv_co_ctx()) {}
  // Also puts the coroutine under `context` for the scope.
  explicit kiv_co_ctx_scope(kiv_context* context) : kiv_co_ctx_scope() { kiv_co_set_ctx(context); }
  kiv_co_ctx_scope(const kiv_co_ctx_scope&) = delete;
  kiv_co_ctx_scope& operator=(const kiv_co_ctx_scope&) = delete;
  ~kiv_co_ctx_scope() { kiv_co_set_ctx(saved_.get()); }

  kiv_context* saved() const { return saved_.get(); }

 private:
  kiv_context_ref saved_;
};
