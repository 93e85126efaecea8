// The archives compress with the system's LZ4 library (<lz4.h>); this is the test that goes first.
#pragma once

#include <cstddef>

#include "platform/export.h"

// A quick guess, from a few samples, whether LZ4 would make the data smaller.
TRELVIK_EXPORT bool lz4_data_compressible(const void* data, std::size_t size);
