// What an open does about all that lies behind the commit that it has found.
#pragma once

#include <cstdint>

#include "libvornik/archive/record.h"
#include "libvornik/archive/session/search.h"

// Lets the archive end at `fsize`, the size in its header.
//
// A reader only ignores the rest. A writer first makes the commit durable, since its writer may
// have been killed before the sync; then it removes the later volumes, cuts the tail off, punches
// it or enters it as unused, and moves the sequences on. The copy of the commit page stays, as
// unused space that nobody may use before the next commit is durable.
int ar_recover(archive* ar, uint64_t fsize, const ar_found_header& header);

// Lets a new archive begin behind what a crash in the first commit has left, where the storage
// could not empty the file.
int ar_give_up_first_commit(archive* ar);
