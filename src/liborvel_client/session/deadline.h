#pragma once

#include <cstdint>

#include "libkiv_io/context.h"

// Gives the waits of the running coroutine a deadline until the end of the scope.
class scoped_deadline {
 public:
  explicit scoped_deadline(uint32_t ms, const char* origin = __builtin_FUNCTION()) {
    kiv_co_ctx_set_timeout_(ms, origin);
  }

 private:
  kiv_co_ctx_scope scope_;
};
