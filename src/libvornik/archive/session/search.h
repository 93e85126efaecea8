// Finding an archive's current header in its files.
#pragma once

#include <cstdint>
#include <vector>

#include "libvornik/archive/record.h"

struct ar_found_header {
  uint64_t offset = AR_NO_OFFSET;
  std::vector<uint8_t> stream;  // The payloads of its pages, not yet checked.
};

// Locks the archive, whose engine is bound to a directory, and searches its volumes from the last
// one down, or only `volume` and only up to `offset`. Gives 0 with the header, 1 if there is
// nothing but a missing or empty file, or a failure; a missing file is one unless `create` is set.
// After 0, `position` and the engine's sizes are those of the commit.
int ar_find_header(archive* ar, bool create, uint32_t volume, uint64_t offset,
                   ar_found_header& header, ar_error* error);
