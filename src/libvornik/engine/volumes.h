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

// Records. None of these waits.

// A new volume at a start that none has. The second is for one that has no file yet, and logs it.
ar_vol* vol_alloc(ar_io* io, uint32_t index, uint64_t start);
ar_vol* vol_create(ar_io* io, uint32_t index, uint64_t start);
// A record of the caller's own for the object that holds `offset`.
std::unique_ptr<ar_vol> vol_alloc_objstor(const ar_io* io, uint64_t offset);

// Null where there is none.
ar_vol* vol_by_index(ar_io* io, uint32_t index);
ar_vol* vol_next(ar_io* io, const ar_vol* vol);
ar_vol* vol_prev(ar_io* io, const ar_vol* vol);
// Never null.
ar_vol* vol_find(ar_io* io, uint64_t offset);
inline ar_vol* vol_first(ar_io* io) { return vol_find(io, 0); }
inline ar_vol* vol_last(ar_io* io) { return vol_find(io, UINT64_MAX); }
inline uint32_t vol_count(ar_io* io) { return vol_last(io)->index + 1; }

// What a volume holds at most: the split size, or what the storage allows a file, less its mark.
uint64_t vol_max_size(const ar_io* io);
// How many of `length` bytes from `offset` on lie in the same volume or object.
uint64_t vol_io_bytes(const ar_io* io, uint64_t length, uint64_t offset);
// Adds the records that an archive which ends at `end` needs. Files are made by the first write.
void vol_preallocate(ar_io* io, uint64_t end);

// For log lines: " in vol:2:904"; empty in volume 0 and on object storage. Call it among the
// arguments of `kiv_log`, where it costs nothing unless the line is written.
std::string vol2str(const ar_io* io, uint64_t offset);
// The volume that such a text names; else null.
const ar_vol* vol_to_name(const ar_io* io, uint64_t offset);

// The volume table.

inline constexpr uint32_t AR_VOL_ENTRY_SIZE = 12;
void vol_to_disk(const ar_vol* vol, uint8_t* entry);
// Adds the volumes that are not known yet; AR_ERR_CORRUPTED if they do not fit among the others.
int vol_parse_info(ar_io* io, std::span<const uint8_t> table);

// Files.

// Opens the file unless it is open, and takes the lock of the engine's mode on it (objects have
// none); AR_ERR_LOCKED also if the file has lost its name by then. With `write` it is made if it is
// missing, and the next sync syncs the directory too. Files of new volumes are made in order, and
// what already has bytes under such a name is not ours: AR_ERR_EXISTS, with its path in `error`.
int vol_open(ar_io* io, ar_vol* vol, bool write, ar_error* error);
// Does the same for a scope. Afterwards the file may be closed whenever the process has many open,
// and whoever needs it next opens it again; what `vol_open` has opened stays open.
class ar_vol_use {
 public:
  ar_vol_use(ar_io* io, ar_vol* vol, bool write, ar_error* error);
  ar_vol_use(const ar_vol_use&) = delete;
  ar_vol_use& operator=(const ar_vol_use&) = delete;
  ~ar_vol_use();

  int result() const { return result_; }

 private:
  ar_vol& vol_;
  int result_;
};
// Nothing for a volume that is closed.
int vol_close(ar_vol* vol, ar_error* error);
void vol_close_all(ar_io* io);
// Closes the files, volume 0 with its lock last, and drops the records. Gives the last failure.
int vol_free_all(ar_io* io);
// Closes an object. If it was written, a failure becomes the write error.
void vol_put(ar_io* io, std::unique_ptr<ar_vol> object);
// Begins a new volume at the allocated size, unless one begins there or the storage has none.
int vol_start(ar_io* io);

// Listing. A name alone makes no volume: people keep copies of an archive beside it, and other
// files with a number at the end. Whoever reads a later volume that no volume table names, or
// deletes any, asks `vol_is_made` first. A directory without volumes lists nothing.

// Whether the file under the name of a volume is one, 1 or 0, or a failure. It begins with a page,
// but only volume 0 with the first header of an archive, which always stays there. If its first
// page is damaged, another of the first 16 or of the last 16 will do. So will zeros in all of
// these, or in the first sector of a file that has no more than a page.
int vol_is_made(ar_io* io, uint32_t index, ar_error* error);
// AR_ERR_INVALID_PARAMS, with a line that says why, if the engine was bound by the `name` of a
// later volume and there is no such volume.
int vol_check_name(ar_io* io, const std::string& name, ar_error* error);

// The highest `limit` indices whose name a file has, each with its KIV_S_IFMT bits. Only at index 0
// it may be a folder.
int vol_enum_to_tree(ar_io* io, std::map<uint32_t, uint32_t>* found, uint32_t limit,
                     ar_error* error);
// The indices from the highest volume down. That one is the archive's also by its last
// commit-information page, so that no copy of another volume is taken for it; those below are not
// asked about yet. If a read-only engine finds a folder under the archive's name, it turns to
// reading that as object storage.
int vol_enum(ar_io* io, std::vector<uint32_t>* indices, ar_error* error);
// For whoever is going to lock volume 0 and list again: if it is there, it is all that is listed.
int vol_enum_to_lock(ar_io* io, std::vector<uint32_t>* indices, ar_error* error);

// Deleting.

// Deletes a volume's file and syncs the directory; AR_ERR_FILE_NOT_FOUND without a log line. On
// object storage `number` is that of the object's first page, and the directory's `unlink_commit`
// is left to the caller. The second does nothing once the engine is cancelled.
int vol_unlink_force(ar_io* io, uint64_t number, ar_error* error);
int vol_unlink(ar_io* io, uint64_t number, ar_error* error);
// Deletes the volumes that the engine itself has made, volume 0 last, unless their names lead to
// other files by now.
int vol_unlink_own(ar_io* io);
// Deletes the whole archive, volume 0 last, and nothing that is no volume: AR_ERR_CORRUPTED if what
// has the archive's own name is none. If there was nothing it is AR_ERR_FILE_NOT_FOUND, or
// AR_ERR_NOT_FOUND if what was listed had gone. Details go to the engine's
// record.
int vol_unlink_all(ar_io* io);
