// When space goes back to the storage without anybody asking for it. A storage that has filled up
// takes no commit before it has got something back, so none of this writes first.
#pragma once

#include <cstdint>

#include "libvornik/archive/record.h"

// Gives back what the last commit does not need: 1, 0 if there was nothing or a reader holds the
// archive, or a failure, which only a lost lock makes a write error. The caller decides whether it
// is worth a commit to store that.
int ar_give_back_unneeded(archive* ar);

// Whether the unused space has reached both thresholds, and some of it could go. The share is of
// what takes storage.
bool ar_holes_are_due(archive* ar);

// `commit`. In append mode, one behind a finished slice first gives back what is due: nothing else
// would ever use the pages of superseded trees again. A failure of that is only logged.
int ar_commit_slices(archive* ar, const char* type, uint32_t flags);

// For the open of an archive whose one file only grows: if half of it is unused, that is given
// back. The storage may be full, and the first removal would have to write whole trees.
int ar_make_room(archive* ar);

// On object storage, deletes what a killed writer has uploaded behind both areas. A failure is only
// logged.
void ar_remove_left_over_objects(archive* ar);

// `archive_fini` for a close that has failed for want of space. What was written since the last
// commit would keep others from theirs, so the archive is opened once more, which gives that back.
int ar_fini_on_full_storage(archive* ar, ar_error* error);
