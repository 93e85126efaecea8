#pragma once

#include <span>

#include "liborvel_client/file.h"

struct v1_file;

// Punches under the exclusive lock, in as many requests as it takes. If one fails, the ranges of
// those before it stay punched. `end` is where the last range ends.
int orvel_v1_file_punch_holes(v1_file& file, std::span<const orvel_punch_range> ranges,
                              uint64_t end);
