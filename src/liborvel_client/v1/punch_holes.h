#pragma once

#include <span>

#include "liborvel_client/file.h"

// Punches under the exclusive lock, in as many requests as it takes. If one fails, the ranges of
// those before it stay punched.
int orvel_v1_file_punch_holes(orvel_file& file, std::span<const orvel_punch_range> ranges);
