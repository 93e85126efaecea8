// Items: the named files of an archive, each with a main stream and up to 255 more (stream.h).
//
// A slice shows, for each name, the newest version in its chain. Changes go into the current
// slice, and are stored by the next commit. This replaces what the name showed:
//
//     archive_item_open(ar, "etc/hosts", type, KIV_O_RDWR | KIV_O_CREAT, &item);
//     archive_item_get_write_stream(item, 0, &stream);
//     archive_stream_write(stream, 0, bytes, size, 0);
//     archive_stream_truncate(stream, size);  // Takes away what a longer version had.
//     archive_stream_close(stream);
//     archive_item_complete(item);
//     archive_item_close(item);
//
// Everything runs in a coroutine of the archive's process (plain threads use remote_api.h) and
// gives 0 or an archive code unless it says otherwise. A change is refused with
// AR_ERR_NOT_CURRENT_SLICE when no slice is open or its item belongs to another one, and with
// AR_ERR_READ_ONLY or the archive's write error. A refusal changes nothing; a failure in the midst
// of a change becomes the write error.
//
// Unless the archive has plain name order, a backslash escapes the character after it. A name that
// ends in a lone one is AR_ERR_INVALID_PARAMS in every call, and `a\b` cannot be stored beside
// `ab`: AR_ERR_EXISTS.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "libkiv_io/local_file.h"
#include "libvornik/error.h"
#include "libvornik/item_info.h"
#include "platform/export.h"

struct archive;
struct kiv_process;
// One open version. All who open it, also under a linked name, share one counted record.
struct ar_item;

// For a slice id: the current slice, or the last finished one when none is being written.
inline constexpr uint32_t AR_LATEST_SLICE = 0xFFFFFFFF;

// Open items and open streams other than the main one; one more is AR_ERR_TOO_MANY_FILES.
inline constexpr uint32_t AR_MAX_OPEN_ITEMS = 16384;

// Whether an item can be given this name; if not, the log says why. A path has no empty component
// but the first.
TRELVIK_EXPORT bool archive_item_name_is_valid(archive* ar, ar_name name);
inline bool archive_item_name_eq(ar_name a, ar_name b) { return a == b; }

// Opening and closing. `*item` is null after a failure; otherwise it must be closed before the
// archive is.

// `mode` holds KIV_O_ flags: the access mode, CREAT, EXCL, and TRUNC, which empties the main stream
// alone. For reading it opens what the latest slice shows. For writing it makes the name an
// incomplete item of the current slice and of this type, which keeps the bytes and the user value
// that the name showed. With TRUNC it forgets what a backup that was cut off has stored of a large
// file, so that all of it is stored again.
TRELVIK_EXPORT int archive_item_open(archive* ar, ar_name name, uint8_t type, uint32_t mode,
                                     ar_item** item);
// Opens with KIV_O_RDWR | KIV_O_CREAT, so the item keeps the bytes that the name showed.
TRELVIK_EXPORT int archive_item_add(archive* ar, ar_name name, uint8_t type, ar_item** item);
// Opens what a slice shows under the name, complete or not. Gives 1, or AR_ERR_NOT_FOUND, also if
// there is no such slice.
TRELVIK_EXPORT int archive_item_query(archive* ar, ar_name name, uint32_t slice_id, ar_item** item);
// Opens a version that a listing or query gave, without looking its name up. Null if no more items
// can be opened just now, while a slice is being removed, and after a failure to read. If the
// version has gone since, it is an item without a name (see below).
TRELVIK_EXPORT ar_item* archive_item_open_by_info(archive* ar, const ar_item_info* info);
// The last close hands the item's buffered bytes to the archive. Gives the archive's write error.
TRELVIK_EXPORT int archive_item_close(ar_item* item);

// Describes without opening: 1, 0 if the slice does not show the name, or an error
// (AR_ERR_NOT_FOUND if there is no such slice). Sort the names of many before you ask for them: in
// the order of a folder, each may read the index anew.
TRELVIK_EXPORT int archive_item_query_info(archive* ar, ar_name name, uint32_t slice_id,
                                           ar_item_info* info);

// Declares the item finished, which listings ask for. Its write streams must be closed.
TRELVIK_EXPORT int archive_item_complete(ar_item* item);
// Makes the item incomplete again, so it comes before `archive_item_complete`.
TRELVIK_EXPORT int archive_item_set_user_value(ar_item* item, std::string_view value);

// These never wait. What they point at lives in the record and follows its changes.
TRELVIK_EXPORT archive* archive_item_get_ar(const ar_item* item);
TRELVIK_EXPORT kiv_process* archive_item_get_proc(const ar_item* item);
TRELVIK_EXPORT const ar_item_info* archive_item_get_info(const ar_item* item);
// Of linked names, the one that was opened first.
TRELVIK_EXPORT ar_name archive_item_get_name(const ar_item* item);
TRELVIK_EXPORT uint8_t archive_item_get_type(const ar_item* item);
TRELVIK_EXPORT uint64_t archive_item_get_size(const ar_item* item);
// True while the record holds changes that listings do not show yet.
TRELVIK_EXPORT bool archive_item_is_dirty(const ar_item* item);
// Null if the item has no such stream.
TRELVIK_EXPORT const ar_stream_info* archive_item_get_stream_info(const ar_item* item,
                                                                  uint8_t stream_id);
TRELVIK_EXPORT bool archive_item_has_stream(const ar_item* item, uint8_t stream_id);

// Links, renames and deletion.
//
// Linked names of one slice are one item: a change through either shows in both. A name that the
// current slice has not touched keeps its older version. Opening it for writing, renaming it or
// linking to it never changes what it reads: it joins its fellows in the current slice if their
// data is still the same, and becomes an item of its own if not.

// Both replace a `new_name` of an older slice, and refuse one of the current slice with
// AR_ERR_INVALID_PARAMS. Only a complete item can be renamed (AR_ERR_NOT_FOUND).
TRELVIK_EXPORT int archive_item_link(archive* ar, ar_name new_name, ar_name existing_name);
TRELVIK_EXPORT int archive_item_rename(archive* ar, ar_name new_name, ar_name old_name);

// `recursive` also deletes all below "name/", and needs path order. An item with a write stream is
// AR_ERR_INVALID_PARAMS. Once an open item has lost its last name, whatever is asked of it but the
// close is AR_ERR_NOT_FOUND.
TRELVIK_EXPORT int archive_item_del(archive* ar, ar_name name, bool recursive);
// Not the main stream, and none that is open. Makes the item incomplete.
TRELVIK_EXPORT int archive_item_del_stream(ar_item* item, uint8_t stream_id);
// Closes the item in any case, and takes back all that the current slice holds of it, so that its
// names show their older versions again: in a differential, those of the full slice. Nobody else
// may have it open.
TRELVIK_EXPORT int archive_item_undo(ar_item* item);

// A bounded collection of listed items. Needs no event loop.
struct ar_item_batch {
  uint32_t capacity = 0;
  std::vector<ar_item_info> items;
};

TRELVIK_EXPORT ar_item_batch* archive_item_batch_create(uint32_t capacity);
TRELVIK_EXPORT void archive_item_batch_destroy(ar_item_batch* batch);
// 1, and `info` has lost its streams and its user value to the batch; 0 if the batch is full.
TRELVIK_EXPORT int archive_item_batch_add(ar_item_batch* batch, ar_item_info* info);
// Appends up to `count` empty records and tells how many.
TRELVIK_EXPORT uint32_t archive_item_batch_add_init(ar_item_batch* batch, uint32_t count);
TRELVIK_EXPORT uint32_t archive_item_batch_capacity(const ar_item_batch* batch);
TRELVIK_EXPORT uint32_t archive_item_batch_size(const ar_item_batch* batch);
// An index beyond the size is a fatal report.
TRELVIK_EXPORT ar_item_info* archive_item_batch_item(ar_item_batch* batch, uint32_t index);
TRELVIK_EXPORT void archive_item_batch_cleanup(ar_item_batch* batch);

// Deletes the batch's names in order, up to the first failure; one that has gone already is none.
// `processed`, which may be null, tells how many are done.
TRELVIK_EXPORT int archive_item_del_batch(archive* ar, const ar_item_batch* batch,
                                          uint32_t* processed);
