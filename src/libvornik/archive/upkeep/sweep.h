// The sweep drops what none of a chain's kept slices can see. Entries keep their slice ids for
// ever, since moving one to a later slice would change what its linked names read. So the base, a
// middle and the last slice are one case.
#pragma once

#include <cstdint>
#include <span>

#include "libvornik/archive/record.h"
#include "libvornik/progress.h"

// The chain is the slices [lowest, highest]; `kept` ascends. It runs inside the caller's
// transaction, while no item is open and no segment is in memory, and lowers the archive's sizes.
// The progress stops short of its end.
int ar_sweep(archive* ar, uint32_t lowest, uint32_t highest, std::span<const uint32_t> kept,
             ar_progress* progress);
