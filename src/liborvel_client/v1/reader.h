#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

struct v1_file;

// Reads what the gateway has acknowledged from the gateway, and the rest from the file's appender.
// Returns the count. A read that breaks off goes on from where it was.
int orvel_v1_file_pread(v1_file& file, uint64_t offset, std::span<std::byte> buffer);
