#include "liborvel_client/memory_limit.h"

#include "liborvel_client/memory/budget.h"
#include "liborvel_client/memory/rlimit.h"

uint64_t orvel_set_global_mem_limit(uint64_t bytes) {
  orvel_get_global_memory_limiter().set_limit(bytes);
  orvel_mem_set_limit(bytes);
  return bytes;
}
