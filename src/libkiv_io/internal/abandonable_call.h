#pragma once

#include <functional>

#include "libkiv_io/error.h"

namespace kiv {

// Calls `function`, which blocks and cannot be interrupted, on a thread of its own kind, while the
// coroutine waits cancellably. If the coroutine gives up, the call is dropped or, once it has
// begun, goes on alone: no other work and no end of a process waits for it. So it must own all it
// uses. KIV_OK, or the state of the context. `function` must not throw.
kiv_sys_result call_abandonable(std::function<void()> function);

}  // namespace kiv
