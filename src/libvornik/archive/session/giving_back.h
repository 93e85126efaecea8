// When space goes back to the storage without anybody asking for it. A storage that has filled up
// takes no commit before it has got something back, so none of this writes first.
#pragma once

#include <cstdint>

#include "libvornik/archive/record.h"

// Gives back what the last commit does not need: 1, 0 if there was nothing or a reader holds the
// archive, or a failure, which only a lost lock makes a write error. The caller decides whether it
// is worth a commit to store that.
int ar_give_back_unneeded(archive* ar);

// Whether a removal is to give space back, for which it takes a commit of its own: once the unused
// space has reached both thresholds, and some of it could go.
bool ar_holes_are_due(archive* ar);

// Whether so many unused bytes are worth giving back beside a commit that comes anyway.
bool ar_is_much(archive* ar, uint64_t unused);
// Gives back what is unneeded if it is much. Only in append mode, where nothing would ever use the
// pages of superseded trees again. A failure is only logged. True if something went.
bool ar_give_back_if_much(archive* ar);
// Does so before a `commit`, which stores it.
int ar_commit_with_holes(archive* ar, const char* type, uint32_t flags);

// For an open for writing on the storage service: gives back what is unneeded if half of the
// archive is unused, however small it is. An account is paid for, and version 2 gives nothing back
// on the way. Only a write error is a failure.
int ar_make_room(archive* ar);

// On object storage, deletes what a killed writer has uploaded behind both areas. A failure is only
// logged.
void ar_remove_left_over_objects(archive* ar);

// `archive_fini` for a close that has failed for want of space. The archive is opened once more,
// which gives back what was written since the last commit, and then all that this one does not
// need.
int ar_fini_on_full_storage(archive* ar, ar_error* error);
