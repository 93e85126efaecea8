#pragma once

#include <array>
#include <atomic>
#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "libkiv_io/context.h"
#include "libkiv_io/list.h"
#include "libkiv_io/timer.h"

// Any thread may touch the two atomic fields; the others change on the event loop only.
struct kiv_context {
  struct Callback {
    kiv_process* process;
    std::function<void()> function;
  };
  struct ValueDeleter {
    void (*destructor)(void*);
    void operator()(void* value) const {
      if (destructor) destructor(value);
    }
  };

  std::atomic<std::uint32_t> references{1};
  std::atomic<kiv_sys_result> state{KIV_OK};

  kiv_context* parent = nullptr;  // Holds a reference.
  cd_list children;
  cd_list sibling_link;
  cd_list waiters;  // Coroutines in a cancellable wait.

  std::string id;
  kiv_timer deadline;
  const char* deadline_origin = nullptr;
  std::vector<Callback> on_cancel;
  std::array<std::unique_ptr<void, ValueDeleter>, KIV_CONTEXT_SLOTS> values;
};
