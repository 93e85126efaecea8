// Buffers for the payloads of segments. Fresh memory costs many times what filling it does, so the
// larger ones go round in a pool that the whole process shares. Any thread.
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>

using ar_buffer = std::shared_ptr<uint8_t[]>;

// At least `size` bytes, holding anything.
ar_buffer ar_buffer_get(std::size_t size);
// The memory that a buffer for `size` bytes really takes.
std::size_t ar_buffer_capacity(std::size_t size);

// Gives the idle buffers back to the system.
void ar_buffers_trim();
