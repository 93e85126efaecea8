// Whether the files are still the archive's. After the I/O engine had to close them, as on a
// network share that has failed for a while, its lock was gone too, so somebody else may have
// written meanwhile. And a lock keeps nobody from copying another archive over an open one.
#pragma once

#include "libvornik/archive/record.h"

struct ar_vol;

// Locks the archive again. AR_ERR_CHANGED if its newest CI page shows that it cannot go on.
int __io_reopen(archive* ar);

// For `ar_io::check_owner`. Later commits change nothing that it looks at.
int ar_check_owner(archive* ar, const ar_vol& volume);

// For a new archive that never got a commit, and whose file is about to be deleted: false if
// somebody else has made an archive of it since, is doing so, or if that cannot be found out.
bool ar_is_still_without_commit(archive* ar);
