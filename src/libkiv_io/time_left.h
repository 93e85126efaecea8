#pragma once

#include <cstdint>

#include "libkiv_io/context.h"

// What is left, in milliseconds, until the next deadline of the context and those above it, or
// KIV_NO_TIMEOUT. Event loop only.
TRELVIK_EXPORT std::uint32_t kiv_context_time_left(const kiv_context* context);
