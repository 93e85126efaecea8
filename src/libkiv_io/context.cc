#include "libkiv_io/context.h"

#include "libkiv_io/bug.h"
#include "libkiv_io/format.h"
#include "libkiv_io/internal/context_record.h"
#include "libkiv_io/internal/event_loop.h"
#include "libkiv_io/internal/process_state.h"
#include "libkiv_io/log.h"

namespace {

// The context and those of its descendants that have no cause yet, parents first. Without
// recursion: a coroutine that sets deadline after deadline builds a chain of any length.
std::vector<kiv_context_ref> live_subtree(kiv_context& root) {
  std::vector<kiv_context_ref> found;
  if (!kiv_context_is_canceled(&root)) found.emplace_back(&root);
  for (std::size_t i = 0; i < found.size(); ++i) {
    for (kiv_context& child : cd_list_items(&found[i]->children, &kiv_context::sibling_link)) {
      if (!kiv_context_is_canceled(&child)) found.emplace_back(&child);
    }
  }
  return found;
}

void run_callbacks(kiv_context& context) {
  for (const kiv_context::Callback& callback : std::exchange(context.on_cancel, {})) {
    kiv::CallbackScope scope(callback.process);
    callback.function();
  }
}

void cancel_with(kiv_context& root, kiv_sys_result cause) {
  const std::vector<kiv_context_ref> subtree = live_subtree(root);
  for (const kiv_context_ref& context : subtree) {
    context->state.store(cause);
    del_timer_sync(context->deadline);
    for (kiv_coroutine& waiter : cd_list_items(&context->waiters, &kiv_coroutine::context_link)) {
      kiv::wake(waiter, cause);
    }
  }
  // Last, so that every callback sees the whole subtree cancelled.
  for (const kiv_context_ref& context : subtree) run_callbacks(*context);
}

void expire(kiv_context& context) {
  if (context.deadline_origin) {
    kiv_ctx_log(&context, KIV_LOG_TRACE, "the deadline set in %s has passed",
                context.deadline_origin);
  }
  cancel_with(context, KIV_TIMED_OUT);
}

// Drops a reference unless it is the last.
bool put_shared(kiv_context& context) {
  std::uint32_t count = context.references.load(std::memory_order_relaxed);
  while (count > 1) {
    if (context.references.compare_exchange_weak(count, count - 1)) return true;
  }
  return false;
}

kiv_context& enter_child(std::string id) {
  kiv_coroutine& self = kiv::running();
  self.context = kiv_context_alloc(self.context.get(), std::move(id));
  return *self.context;
}

}  // namespace

kiv_context* kiv_context_get(kiv_context* context) {
  if (context) context->references.fetch_add(1, std::memory_order_relaxed);
  return context;
}

void kiv_context_put(kiv_context* context) {
  if (!context || put_shared(*context)) return;
  // The last reference goes on the loop, where a cancellation may be taking a new one just now.
  kiv::on_loop([&context] {
    while (context && --context->references == 0) {
      cd_list_del(&context->sibling_link);
      delete std::exchange(context, context->parent);
    }
  });
}

kiv_context_ref kiv_context_alloc(kiv_context* parent, std::string id) {
  auto context = kiv_context_ref::adopt(new kiv_context);
  context->id = std::move(id);
  if (!parent) return context;
  kiv::on_loop([&] {
    context->parent = kiv_context_get(parent);
    context->state.store(parent->state, std::memory_order_relaxed);
    cd_list_add_tail(&context->sibling_link, &parent->children);
  });
  return context;
}

const char* kiv_context_id(const kiv_context* context) {
  while (context && context->id.empty()) context = context->parent;
  return context ? context->id.c_str() : "";
}

void kiv_context_set_id(kiv_context& context, std::string id) { context.id = std::move(id); }

kiv_context* kiv_context_parent(const kiv_context* context) { return context->parent; }

bool kiv_context_is_under(const kiv_context* context, const kiv_context* ancestor) {
  while (context && context != ancestor) context = context->parent;
  return context == ancestor;
}

void kiv_context_cancel(kiv_context* context) {
  if (context) kiv::on_loop([context] { cancel_with(*context, KIV_CANCELED); });
}

void kiv_context_set_timeout(kiv_context& context, std::uint32_t ms) {
  kiv::on_loop([&context, ms] {
    del_timer_sync(context.deadline);
    if (ms == KIV_NO_TIMEOUT || kiv_context_is_canceled(&context)) return;
    init_timer(nullptr, context.deadline, [&context] { expire(context); });
    mod_timer(context.deadline, ms);
  });
}

kiv_sys_result kiv_context_state(const kiv_context* context) {
  return context ? context->state.load() : KIV_OK;
}

void kiv_context_on_cancel(kiv_context& context, std::function<void()> callback) {
  KIV_ASSERT(kiv::this_thread.is_loop);
  context.on_cancel.push_back({kiv::this_thread.process, std::move(callback)});
  if (kiv_context_is_canceled(&context)) run_callbacks(context);
}

void kiv_context_set_value(kiv_context& context, unsigned slot, void* value,
                           void (*destructor)(void*)) {
  KIV_ASSERT(slot < KIV_CONTEXT_SLOTS);
  context.values[slot] = {value, {destructor}};
}

void* kiv_context_value(const kiv_context* context, unsigned slot) {
  KIV_ASSERT(slot < KIV_CONTEXT_SLOTS);
  while (context && !context->values[slot]) context = context->parent;
  return context ? context->values[slot].get() : nullptr;
}

kiv_context* kiv_co_ctx() {
  const kiv_coroutine* self = kiv::this_thread.coroutine;
  return self ? self->context.get() : nullptr;
}

void kiv_co_set_ctx(kiv_context* context) { kiv::running().context = kiv_context_ref(context); }

kiv_sys_result kiv_co_ctx_state() {
  const kiv_coroutine* self = kiv::this_thread.coroutine;
  if (!self) return KIV_OK;
  const kiv_sys_result state = kiv_context_state(self->context.get());
  return state.ok() && self->process->state->is_canceled() ? KIV_CANCELED : state;
}

void kiv_co_ctx_set_timeout_(std::uint32_t ms, const char* origin) {
  kiv_context& context = enter_child({});
  context.deadline_origin = origin;
  kiv_context_set_timeout(context, ms);
}

void kiv_co_ctx_id(const char* format, ...) { enter_child(KIV_FORMAT_ARGUMENTS(format)); }
