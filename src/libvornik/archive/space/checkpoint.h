// Placing and writing CI pages. The newest is always the last in the archive, so that an open
// finds it by reading backwards. The caller holds the write mutex, unless it is said otherwise.
#pragma once

#include <cstdint>

#include "libvornik/archive/format/commit_page.h"
#include "libvornik/archive/record.h"

// Whether the next CI page frees the current one: all but the first are freed.
bool ar_ci_is_to_be_freed(const archive* ar);

// Allocates the place of the next CI page at the archive's end, and frees the current one.
int ar_ci_preallocate(archive* ar, uint64_t* offset);
// The same for a commit page, which has room for its copy in the same volume: an open takes later
// volumes for left-overs.
int ar_ci_preallocate_commit(archive* ar, uint64_t* offset);

// Queues a CI page at `offset` and makes it the current one. `ci` tells of the header and its
// commit page; everything else in it is filled in here.
int ar_ci_write(archive* ar, ar_ci& ci, uint64_t offset);

// Queues a commit page at `ci.commit_offs` and, but on object storage, its copy: a checkpoint right
// behind it. Either of them is enough to open the commit, should the other rot. `end` is where the
// last of them ends: `ar_space_cover_tail` has to move the archive's end there once they are
// durable.
int ar_ci_write_commit(archive* ar, ar_ci& ci, uint64_t* end);

// Queues a checkpoint. The archive has had a commit, and is not on object storage.
int ar_checkpoint_write(archive* ar);

// Takes the write mutex, writes a checkpoint and syncs.
int ar_checkpoint_write_and_sync(archive* ar);
