// The archive's check after the I/O engine had to close its files, as on a network share that has
// failed for a while: its lock was gone too, so somebody else may have written meanwhile.
#pragma once

#include "libvornik/archive/record.h"

// Locks the archive again. AR_ERR_CHANGED if its newest CI page shows that it cannot go on.
int __io_reopen(archive* ar);
