// What the maps' comparators share.
#pragma once

#include <cstdint>

inline int compare_numbers(uint64_t a, uint64_t b) { return (a > b) - (a < b); }
