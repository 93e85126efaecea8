#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

struct v2_file;

inline constexpr size_t orvel_get_read_size() { return 1 << 20; }

// Reads what is on the gateway's disk from the gateway, in pieces of that size and four at a time,
// and the rest from the file's appender. Returns the count.
int orvel_v2_file_pread(v2_file& file, uint64_t offset, std::span<std::byte> buffer);
