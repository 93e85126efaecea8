// The last step of a commit, and the sequences that move on with it.
#pragma once

#include <cstdint>

#include "libvornik/archive/record.h"

// Writes a header to a new place, then a barrier, the commit page and a sync; only then the
// sequences advance. The maps are flushed, and the caller holds their merge mutexes and the write
// mutex. `flags` are those of the commit.
int archive_hdr_write(archive* ar, uint32_t flags);

// From here on, freed space belongs to the next commit.
void ar_advance_commit_seq(archive* ar);

// Releases what earlier commits have freed for reuse, unless a reader holds the archive or the
// reuse delay has not passed. The last commit must be durable.
int ar_advance_reuse_seq(archive* ar);
