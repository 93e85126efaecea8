// What an open does about all that lies behind the commit that it has found.
#pragma once

#include <cstdint>
#include <span>

#include "libvornik/archive/record.h"

// Lets the archive end at `fsize`, the size in its header. `volumes` are those that have a file,
// highest first.
//
// A reader only ignores the rest. A writer first makes the commit durable, since its writer may
// have been killed before the sync; then it removes the later volumes, cuts the tail off or enters
// it as unused, and moves the sequences on.
int ar_recover(archive* ar, uint64_t fsize, std::span<const uint32_t> volumes);
