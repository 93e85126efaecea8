// Space that neither the last commit nor a reader needs, and giving it back to the storage. A crash
// at any point is harmless: the pages just count as unused still. On object storage only whole
// objects can go.
//
// Both give 1, 0 or a failure.
#pragma once

#include "libvornik/archive/record.h"

// Whether there would be any to give back if all that earlier commits have freed were released for
// reuse.
int ar_has_idle_space(archive* ar);

// Gives back what has been released, and enters it as deallocated: 0 if there was nothing. The next
// commit stores that, but the header is not marked as dirty. A failure of the storage is no write
// error: all that the archive needs is still there. It may take minutes, while others go on writing
// and committing, so the caller is in no transaction.
int ar_release_idle_space(archive* ar);
