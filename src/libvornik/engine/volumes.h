// The volumes of an archive: which file holds an offset, and opening, listing and deleting files.
// Records stay where they are until the archive is truncated or the engine ends. Whoever asks for
// a volume of an engine that has none makes volume 0.
#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <span>
#include <string>
#include <vector>

#include "libvornik/engine/io.h"
#include "libvornik/engine/volume_names.h"
#include "platform/export.h"

// Records. None of these waits.

// A new volume at a start that none has. The second also logs it.
TRELVIK_EXPORT ar_vol* vol_alloc(ar_io* io, uint32_t index, uint64_t start);
TRELVIK_EXPORT ar_vol* vol_create(ar_io* io, uint32_t index, uint64_t start);
// A record of the caller's own for the object that holds `offset`.
TRELVIK_EXPORT std::unique_ptr<ar_vol> vol_alloc_objstor(const ar_io* io, uint64_t offset);

// Null where there is none.
TRELVIK_EXPORT ar_vol* vol_by_index(ar_io* io, uint32_t index);
TRELVIK_EXPORT ar_vol* vol_next(ar_io* io, const ar_vol* vol);
TRELVIK_EXPORT ar_vol* vol_prev(ar_io* io, const ar_vol* vol);
// Never null.
TRELVIK_EXPORT ar_vol* vol_find(ar_io* io, uint64_t offset);
inline ar_vol* vol_first(ar_io* io) { return vol_find(io, 0); }
inline ar_vol* vol_last(ar_io* io) { return vol_find(io, UINT64_MAX); }
inline uint32_t vol_count(ar_io* io) { return vol_last(io)->index + 1; }

// How many of `length` bytes from `offset` on lie in the same volume or object.
TRELVIK_EXPORT uint64_t vol_io_bytes(const ar_io* io, uint64_t length, uint64_t offset);
// Adds the records that an archive which ends at `end` needs. Files are made by the first write.
TRELVIK_EXPORT void vol_preallocate(ar_io* io, uint64_t end);

// For log lines: " in vol:2:904"; empty in volume 0 and on object storage. Call it among the
// arguments of `kiv_log`, where it costs nothing unless the line is written.
TRELVIK_EXPORT std::string vol2str(const ar_io* io, uint64_t offset);
// The volume that such a text names; else null.
TRELVIK_EXPORT const ar_vol* vol_to_name(const ar_io* io, uint64_t offset);

// The volume table.

inline constexpr uint32_t AR_VOL_ENTRY_SIZE = 12;
TRELVIK_EXPORT void vol_to_disk(const ar_vol* vol, uint8_t* entry);
// Adds the volumes that are not known yet; AR_ERR_CORRUPTED if they do not fit among the others.
TRELVIK_EXPORT int vol_parse_info(ar_io* io, std::span<const uint8_t> table);

// Files.

// Opens the file unless it is open, and takes the lock of the engine's mode on it (objects have
// none). With `write` it is made if it is missing, and the next sync syncs the directory too.
TRELVIK_EXPORT int vol_open(ar_io* io, ar_vol* vol, bool write, ar_error* error);
// Nothing for a volume that is closed.
TRELVIK_EXPORT int vol_close(ar_vol* vol, ar_error* error);
TRELVIK_EXPORT void vol_close_all(ar_io* io);
// Closes the files, volume 0 with its lock last, and drops the records. Gives the last failure.
TRELVIK_EXPORT int vol_free_all(ar_io* io);
// Closes an object. If it was written, a failure becomes the write error.
TRELVIK_EXPORT void vol_put(ar_io* io, std::unique_ptr<ar_vol> object);
// Begins a new volume at the allocated size, unless one begins there or the storage has none.
TRELVIK_EXPORT int vol_start(ar_io* io);

// Listing. A directory without volumes lists nothing.

// The highest `limit` indices that have a file, each with its KIV_S_IFMT bits.
TRELVIK_EXPORT int vol_enum_to_tree(ar_io* io, std::map<uint32_t, uint32_t>* found, uint32_t limit,
                                    ar_error* error);
// All indices that have a file, highest first. If a read-only engine finds just a folder under the
// archive's name, it turns to reading that as object storage.
TRELVIK_EXPORT int vol_enum(ar_io* io, std::vector<uint32_t>* indices, ar_error* error);

// Deleting.

// Deletes a volume's file and syncs the directory; AR_ERR_FILE_NOT_FOUND without a log line. On
// object storage `number` is that of the object's first page, and the directory's `unlink_commit`
// is left to the caller. The second does nothing once the engine is cancelled.
TRELVIK_EXPORT int vol_unlink_force(ar_io* io, uint64_t number, ar_error* error);
TRELVIK_EXPORT int vol_unlink(ar_io* io, uint64_t number, ar_error* error);
// Deletes the whole archive, volume 0 last. If there was nothing it is AR_ERR_FILE_NOT_FOUND, or
// AR_ERR_NOT_FOUND if what was listed had gone. Details go to the engine's record.
TRELVIK_EXPORT int vol_unlink_all(ar_io* io);
