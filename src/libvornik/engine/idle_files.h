// For the engine's own units: the open files of volumes that nobody uses, of all engines. A process
// may have only so many files open, the host program's among them, and an archive may have more
// volumes. So some are closed, those first that need no sync; whoever needs one opens it again.
// Event loop only.
#pragma once

#include "libkiv_io/error.h"
#include "libvornik/engine/io.h"

// Offers the volume's file for closing, unless it has to stay open: the first volume carries the
// archive's lock, and what `vol_open` has opened belongs to its caller.
void ar_idle_files_add(ar_vol& vol);
void ar_idle_files_remove(ar_vol& vol);

// Closes those beyond half the number of files that the process may open.
void ar_idle_files_trim();
// Closes one, synced before if it was written. False if there is none.
bool ar_idle_files_close_one();

// The result of `call`, which opens a file or a directory and gives a runtime error. While the host
// program has left none to open, one of these is closed and the call repeated.
template <class Call>
int ar_idle_files_make_room(ar_error* error, Call call) {
  for (;;) {
    ar_error details;
    const int result = call(&details);
    if (result == -KIV_ERR_RESOURCE_LIMIT && ar_idle_files_close_one()) continue;
    ar_error_test_and_set(error, &details);
    return result;
  }
}
