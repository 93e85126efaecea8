// Looking after an archive: validating it, removing and exporting slices, giving space back.
//
// All functions run in a coroutine of the archive's process (plain threads use remote_api.h), on an
// opened archive, and give 0 or an archive code. Every progress record may be null; its callback
// must not change the archive.
#pragma once

#include <cstdint>

#include "libvornik/archive.h"
#include "libvornik/progress.h"
#include "platform/export.h"

// Validation reads from the storage, past the page cache. An archive that is open for writing is
// committed first, and its writers wait until the end. Each finding is logged at `level`, and the
// walk goes on. A damaged item is named with the slice that wrote it; later ones may show it too.
// The result is the first failure of the storage or of the key (AR_ERR_PASSWORD_REQUIRED), else
// AR_ERR_CORRUPTED after a finding. A flipped bit that could be put right while reading is none: it
// is only logged, as an error.

struct ar_validate_options {
  ar_progress* progress = nullptr;
};

// Checks that the index trees are whole, that they agree with each other and with the archive's
// sizes, and that every page has exactly one owner. `options` may be null.
TRELVIK_EXPORT int archive_validate_trees(int level, archive* ar,
                                          const ar_validate_options* options);
// Checks that all bytes can be read which a slice shows, or any slice for an id of 0.
// AR_ERR_NOT_FOUND if there is no such slice.
TRELVIK_EXPORT int archive_validate_segments(int level, archive* ar, uint32_t slice_id,
                                             const ar_validate_options* options);

// Removes any slice, the open one too, and commits; a crash leaves it wholly there or wholly gone.
// The others show what they showed, and keep their ids, types and bases. Holes are punched if the
// unused space has reached both thresholds of `archive_set_punch_hole_thresholds`. After
// AR_ERR_NO_SPACE close the archive, open it and try again.
//
// AR_ERR_NOT_FOUND if there is no such slice; AR_ERR_INVALID_PARAMS while an item or another slice
// is open. Until it ends, so is opening an item.
TRELVIK_EXPORT int archive_slice_rm(archive* ar, uint32_t slice_id, ar_progress* progress);

// Takes back all that the open slice has written, and commits. The slice stays open.
// AR_ERR_NOT_CURRENT_SLICE if there is none; items as for a removal.
TRELVIK_EXPORT int archive_slice_cleanup(archive* ar);

// Gives the storage back the unused runs that reach the minimum hole size; on object storage, the
// objects that hold nothing else. Then it commits, for which it has made room. What a reader may
// still need is left for a later call. AR_ERR_NOT_SUPPORTED where the storage cannot punch: the
// space then stays unused.
TRELVIK_EXPORT int archive_punch_holes(archive* ar);

struct ar_export_request {
  uint32_t slice_id = 0;  // A finished slice of the source.
  ar_progress* progress = nullptr;
};

// Gives the target a slice that shows what the source's shows, with the same uuid, times, user type
// and features, and commits. If the target's last slice is the copy of an earlier one of the same
// chain, the new slice is an incremental and only the changes are copied; otherwise it is full.
// Names that were linked in different slices arrive as separate items. The archives may belong to
// different processes, and each keeps its own keys and compression.
//
// So a new target holds its copies in the clear unless it is set up before the first one: with
// `archive_set_plain_sort`, if the source has it, before the open; after it with
// `archive_encr_set_engine`, `archive_copy_encr_setup`, `archive_encr_use_passwd` and
// `archive_set_dedup`.
//
// AR_ERR_EXISTS if the target has the slice already; what an interrupted export has left of it is
// removed first. AR_ERR_INVALID_PARAMS if the target has another slice or a notary tree open or is
// the source, and for a slice that is not finished. AR_ERR_NOT_FOUND also for an item whose notary
// tree is not complete. After a failure the target has no finished copy, and a failure of the
// source never becomes its write error.
TRELVIK_EXPORT int archive_slice_export(archive* target, archive* source,
                                        const ar_export_request* request);
