// The one budget, shared by all clients, for appended data that no gateway has confirmed yet.
#pragma once

#include <cstdint>

#include "platform/export.h"

// Sets the budget and returns it. Default: 1280 MiB, which matters to programs that write many
// files at once: lower it to what they may use. Each protocol version has one of that size. An
// append that needs more than all of it still gets through. Called on the event loop.
TRELVIK_EXPORT uint64_t orvel_set_global_mem_limit(uint64_t bytes);
