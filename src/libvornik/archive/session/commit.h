// The commit: all that was changed goes to the storage, then a header, then the page that names it.
#pragma once

#include <cstdint>

#include "libvornik/archive/record.h"

// Waits until no map is merging.
inline constexpr uint32_t AR_COMMIT_FLUSH = 1;
// Moves `reuse_seq` on in append mode too, unless a reader holds the archive.
inline constexpr uint32_t AR_COMMIT_ADVANCE_REUSE = 2;

// Takes the commit locks and commits, unless there is nothing to record. `type` is for the log.
// Every failure becomes the write error, but for AR_ERR_PASSWORD_REQUIRED while nobody has the
// archive's key: nothing has happened then.
int commit(archive* ar, const char* type, uint32_t flags);

// For a caller that holds the commit locks. Always writes a header.
int commit_locked(archive* ar, uint32_t flags);

// Whether any of the nine maps is merging, and waiting until none was when it was asked.
bool ar_is_merging(const archive* ar);
int archive_merge_wait_all(archive* ar);
