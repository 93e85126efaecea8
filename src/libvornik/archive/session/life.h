// The steps that the open and the close share, between `archive_alloc` and `archive_free`.
#pragma once

#include "libvornik/archive/record.h"

// The bounds of `archive::in_use`. A second open is a fatal report.
void ar_begin_use(archive* ar);
void ar_end_use(archive* ar);

// Makes the nine maps, empty, with the archive's space behind them. The unused-space map starts no
// merges until the open resumes them.
void archive_lsm_init(archive* ar);

// Ends all that runs in the background and lets go of the storage, whatever state the archive is
// in. Gives the failure of closing the files.
int archive_fini(archive* ar, ar_error* error);
