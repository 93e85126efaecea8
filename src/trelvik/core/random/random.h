#pragma once

#include <cstddef>

// Fills the buffer from the system's cryptographic generator; `strong` asks for its blocking
// source. There is no weaker fallback: false, after an assertion, when the system gives nothing.
[[nodiscard]] bool Randomize(void* buffer, size_t size, bool strong = false);
