// An archive: its life, its settings and the limits that all archives share.
//
//     archive* ar = archive_alloc();
//     archive_open(ar, dir, "backup.qmrf", AR_MODE_APPEND | AR_OPEN_CREATE, &error);
//     archive_set_meta(ar, AR_META_DESCRIPTION, "home");
//     ...slices and items...
//     archive_commit(ar);
//     archive_close(ar, &error);
//     archive_free(ar);
//
// Everything runs in a coroutine of the process that allocated the archive (plain threads use
// remote_api.h) and gives 0 or an archive code unless it says otherwise. A broken precondition is a
// fatal report.
//
// The first failure of anything that writes becomes the archive's *write error*. Every later
// change, commit and the close return it, and the files stay at one whole commit.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <string>
#include <string_view>

#include "libvornik/error.h"
#include "libvornik/handles.h"
#include "libvornik/io_mode.h"
#include "platform/export.h"

struct archive;

using ar_uuid = std::array<uint8_t, 16>;

// Life

TRELVIK_EXPORT archive* archive_alloc();
// The archive must not be open. After a close or a failed open, this is all that is left to do.
TRELVIK_EXPORT void archive_free(archive* ar);

// Added to the `ar_mode` of an open: a missing or empty file becomes a new archive, and so does one
// whose first commit a crash has cut short. It exists from its first commit on.
inline constexpr uint32_t AR_OPEN_CREATE = 0x100;
inline constexpr uint32_t AR_ANY_VOLUME = UINT32_MAX;

// Opens the newest commit. Any number of readers may stand beside one writer; a second writer gets
// AR_ERR_LOCKED, on the storage service only after the time-out for opening a file. A file without
// a commit is AR_ERR_CORRUPTED and is left alone. If the last volume is away, it is
// AR_ERR_FILE_NOT_FOUND with its path. Rewrite mode, which uses freed space again, needs a folder:
// elsewhere it is AR_ERR_NOT_SUPPORTED.
TRELVIK_EXPORT int archive_open(archive* ar, ar_io_dir* dir, const std::string& name, uint32_t mode,
                                ar_error* error);
// Opens the newest commit that ends at or before `offset` in the file of `volume`. A writable open
// gives up all later ones. The space of an older commit may have been used again since.
TRELVIK_EXPORT int archive_open_at(archive* ar, ar_io_dir* dir, const std::string& name,
                                   uint32_t mode, uint32_t volume, uint64_t offset,
                                   ar_error* error);
// Opens an archive of one volume read-only. It takes `file` over, also when it fails.
TRELVIK_EXPORT int archive_open_single_file(archive* ar, ar_io_file* file, uint64_t offset,
                                            ar_error* error);

// Makes all changes so far durable. After 0, no crash loses them.
TRELVIK_EXPORT int archive_commit(archive* ar);

// Commits, checks that the space adds up, and releases the files whatever the result. No item may
// be open. After AR_ERR_NO_SPACE the next open finds all the room that the archive could make: do
// what has failed once more.
TRELVIK_EXPORT int archive_close(archive* ar, ar_error* error);

// Makes all running and later work fail with AR_ERR_CANCELED; the archive must still be closed.
// Gives the write error that it had before.
TRELVIK_EXPORT int archive_cancel(archive* ar);

// Settings for before the open. Each says its default, and when to change it; most programs can
// leave them all alone.

enum ar_compatibility : uint32_t {
  AR_COMPAT_CURRENT = 0,
  AR_COMPAT_STABLE_1_7 = 1,      // Features 1 to 8 only, and no upgrade.
  AR_COMPAT_NO_SLICE_SIZES = 2,  // Features 1 to 16 only, and no upgrade.
};

// Default: AR_COMPAT_CURRENT. Change it if older programs have to read and write the archive.
TRELVIK_EXPORT int archive_set_compatibility(archive* ar, uint32_t mode);
// Whether the first write may bring an older format up to date. Default: yes.
TRELVIK_EXPORT void archive_set_allow_upgrade(archive* ar, bool allow);
// Off, writing in another mode than that of the last commit is AR_ERR_READ_ONLY. Default: on.
TRELVIK_EXPORT void archive_set_allow_write_mode_change(archive* ar, bool allow);
// Default: on. Without it a backup that is killed begins anew, however long it has run.
TRELVIK_EXPORT void archive_set_autocommit(archive* ar, bool enabled);
// A removal punches holes when this share and this many bytes are unused. In append mode other
// commits do so too, from a 64th of the bytes on. Defaults: 50 percent, 1 GiB, and holes from 4 KiB
// on; on a network share these are never below 1 MiB. Lower the first two where space is dear.
TRELVIK_EXPORT void archive_set_punch_hole_thresholds(archive* ar, uint32_t percent, uint64_t size,
                                                      uint64_t min_hole_size);
// Has no effect.
TRELVIK_EXPORT void archive_io_set_direct(archive* ar, bool direct);
// Whether append mode goes on in a new volume when the last one has become write-protected.
// Default: no, then it fails.
TRELVIK_EXPORT void archive_io_enable_support_for_ro_volumes(archive* ar, bool enable);
// The number in the log lines, "ar#%u". Default: one that no other archive has.
TRELVIK_EXPORT void archive_set_file_id(archive* ar, uint32_t id);

// Settings for an archive that is open for writing; the next commit stores them

enum ar_compr_lvl : uint8_t {
  AR_COMPR_NONE = 0,
  AR_COMPR_LOW = 1,
  AR_COMPR_NORMAL = 2,
  AR_COMPR_HIGH = 3,
  AR_COMPR_UNKNOWN = 255,
};

enum ar_meta_key : uint32_t {
  AR_META_TYPE,
  AR_META_DISPLAY_NAME,
  AR_META_DESCRIPTION,
  AR_META_AGENT_MACHINE_ID,
  AR_META_AGENT_MACHINE_NAME,
  AR_META_AGENT_VERSION,
  AR_META_CLUSTER_ID,
  AR_META_CLUSTER_NAME,
  AR_META_OWNER_ID,
  AR_META_OWNER_NAME,
  AR_META_RESOURCE_ID,
  AR_META_RESOURCE_TYPE,
  AR_META_ARCHIVER_VERSION,
  AR_META_RESOURCE_NAME,
  AR_META_TENANT_ID,
  AR_META_TENANT_NAME,
  AR_META_BACKUP_PLAN,
  AR_META_BACKUP_PLAN_ID,
  AR_META_CENTRALIZED_PLAN_ID,
  AR_META_COUNT,
};
inline constexpr std::size_t AR_MAX_META_LENGTH = 256;

// Default: AR_COMPR_NORMAL. Take AR_COMPR_LOW where the processor holds the backup up, and
// AR_COMPR_HIGH where it has time and space is dear. AR_ERR_READ_ONLY on any other archive,
// AR_ERR_INVALID_PARAMS for a level that is none.
TRELVIK_EXPORT int archive_set_compr_lvl(archive* ar, uint8_t level);
// AR_ERR_READ_ONLY on any other archive. A null `value` is the empty one, and a long one is cut.
TRELVIK_EXPORT int archive_set_meta(archive* ar, uint32_t key, const char* value);

// Stores bytes that the archive already has only once, in streams from 64 KiB on. Default: OFF.
// Turn it on for backups of files.
TRELVIK_EXPORT void archive_set_dedup(archive* ar, bool enabled);
// How deduplication cuts streams: 0, the default, by their content; 1 at fixed offsets, which takes
// less time and finds nothing that has moved. This one alone is not stored: set it after each open.
TRELVIK_EXPORT void archive_set_chunking_alg(archive* ar, uint8_t algorithm);
// Where it cuts by content: at a multiple of the step (default: 4096 bytes) if the checksum of the
// window before it (default and most: 4096 bytes) has its low bits (default: 6, from 1 to 16)
// clear. So what has moved by another distance, as behind an inserted word, is stored again. Step
// 1, window 64 and 16 bits find that too, for 6 seconds of a processor more per GB. Change them
// before the first backup or never: what was cut otherwise has little in common.
TRELVIK_EXPORT void archive_set_hash_window_width(archive* ar, uint32_t bytes);
TRELVIK_EXPORT void archive_set_hash_window_step(archive* ar, uint32_t bytes);
TRELVIK_EXPORT void archive_set_hash_bits(archive* ar, uint32_t bits);

// Settings for any time. Opening an existing archive replaces its order of names, its split size
// and its reuse delay by its own.

// Names are ordered as plain bytes instead of as paths, and need no escapes; but then no folder can
// be listed or deleted by itself. Default: as paths. The archive must have no names yet.
TRELVIK_EXPORT void archive_set_plain_sort(archive* ar);
// The size of a volume; 0, the default, for one file. Change it where files may not grow so large.
// All but the last get 4 KiB more. The first commit raises it if it needs more room itself. The
// size of objects can only be set before the open.
TRELVIK_EXPORT void archive_set_split_size(archive* ar, uint64_t bytes);
// Freed space stays untouched for at least this long. Default: 0.
TRELVIK_EXPORT void archive_set_reuse_delay(archive* ar, uint32_t seconds);
// A commit follows `delay_ms` after `threshold` uncommitted bytes were written, once the archive
// has had a first commit. Defaults: 16 MiB and five minutes, so a backup that is killed in its
// first five minutes begins anew. Where that hurts take half a minute: a commit costs two syncs.
//
// With `fail_countdown` n > 0, the n-th commit from now fails with AR_ERR_SIMULATED_FAULT.
TRELVIK_EXPORT void archive_set_autocommit_params(archive* ar, uint64_t threshold,
                                                  uint32_t delay_ms, uint32_t fail_countdown);
// Every commit waits for the merges of the index trees. Default: no.
TRELVIK_EXPORT void archive_set_flush_on_commit(archive* ar, bool flush);
// Is added to the wall clock wherever the archive reads it. Default: 0. For tests.
TRELVIK_EXPORT void archive_set_time_shift(archive* ar, int64_t ms);
// Has no effect.
TRELVIK_EXPORT void archive_set_cold_storage(archive* ar, uint32_t lower_days, uint32_t upper_days);
// Tries to use index pages in spite of a wrong checksum. They may still be unreadable, or tell of
// wrong names and sizes without an error; damaged bytes of a stream stay AR_ERR_CORRUPTED. Default:
// no. For a last look into a damaged archive, opened read-only.
TRELVIK_EXPORT void archive_io_set_ignore_crc_errors(archive* ar, bool ignore);
// For how long a network share that has failed is tried again. Default: 0, for a single attempt.
// Set some minutes for a backup that nobody watches.
TRELVIK_EXPORT void archive_io_set_reopen_timeout(archive* ar, uint32_t ms);
// Bytes a second, or the share of the time that is spent writing; 0, the default, for no limit. Of
// the two for writing the last one counts. Set them where others need the disk or the line.
TRELVIK_EXPORT void archive_set_read_rate_limit(archive* ar, uint32_t rate);
TRELVIK_EXPORT void archive_set_write_rate_limit(archive* ar, uint32_t rate);
TRELVIK_EXPORT void archive_set_write_rate_percent(archive* ar, uint32_t percent);

// Questions. None waits, and what they point to lives until it is changed or the archive is freed.

TRELVIK_EXPORT bool archive_is_opened(const archive* ar);
TRELVIK_EXPORT bool archive_has_opened_items(const archive* ar);
TRELVIK_EXPORT bool archive_get_plain_sort(const archive* ar);
TRELVIK_EXPORT bool archive_get_dedup(const archive* ar);
TRELVIK_EXPORT uint8_t archive_get_chunking_alg(const archive* ar);
TRELVIK_EXPORT uint8_t archive_get_hash_alg(const archive* ar);
TRELVIK_EXPORT uint8_t archive_get_compr_lvl(const archive* ar);
// UINT64_MAX for none.
TRELVIK_EXPORT uint64_t archive_get_split_size(const archive* ar);
// "" when it is not set.
TRELVIK_EXPORT const char* archive_get_meta(const archive* ar, uint32_t key);
// Of the creation and of the last commit, in milliseconds since 1970.
TRELVIK_EXPORT uint64_t archive_get_ctime(const archive* ar);
TRELVIK_EXPORT uint64_t archive_get_mtime(const archive* ar);
TRELVIK_EXPORT const ar_uuid& archive_get_uuid(const archive* ar);
// An `ar_mode`; read-only before the open.
TRELVIK_EXPORT uint32_t archive_get_mode(const archive* ar);
TRELVIK_EXPORT uint32_t archive_get_file_id(const archive* ar);
TRELVIK_EXPORT uint32_t archive_get_dir_features(const archive* ar);
TRELVIK_EXPORT uint32_t archive_get_slice_cnt(const archive* ar);
// All that the archive consists of, and the bytes of it that occupy no storage.
TRELVIK_EXPORT uint64_t archive_get_size(const archive* ar);
TRELVIK_EXPORT uint64_t archive_get_deallocated_space(const archive* ar);
TRELVIK_EXPORT const char* archive_get_name(const archive* ar);
TRELVIK_EXPORT const char* archive_get_path(const archive* ar);
TRELVIK_EXPORT uint64_t archive_get_bytes_written(const archive* ar);
TRELVIK_EXPORT uint64_t archive_get_bytes_read(const archive* ar);
TRELVIK_EXPORT const ar_io_stats* archive_get_io_stats(const archive* ar);
// The details of the storage's first failure.
TRELVIK_EXPORT ar_error* archive_get_io_error(archive* ar);
TRELVIK_EXPORT int archive_get_write_error(const archive* ar);
// The number of the last commit, counted from 0.
TRELVIK_EXPORT uint64_t archive_get_commit_seq(const archive* ar);
TRELVIK_EXPORT uint64_t archive_get_last_item_id(const archive* ar);
TRELVIK_EXPORT ar_io_dir* archive_get_dir(const archive* ar);
TRELVIK_EXPORT kiv_process* archive_get_proc(const archive* ar);

// "none", "low", "normal", "high" and back; null and AR_COMPR_UNKNOWN for anything else.
TRELVIK_EXPORT const char* archive_get_compr_str(uint32_t level);
TRELVIK_EXPORT uint8_t archive_get_compr_from_str(std::string_view text);

// All archives of the program together

// Writers wait while all queues together hold half of this; UINT64_MAX, the default, for no limit
// but that of each queue.
TRELVIK_EXPORT void archive_set_global_memory_limit(uint64_t bytes);

// UINT64_MAX leaves a limit as it is.
struct ar_memory_limits {
  // What was read and written last. Default: a 64th of the machine's memory, at least 32 MiB, and
  // it does fill up. 16 MiB are enough for plain backups and restores; more helps who reads the
  // same items again, or works on several archives at once.
  uint64_t page_cache = UINT64_MAX;
  uint64_t decommit = UINT64_MAX;  // Has no effect: the cache never decommits.
  uint64_t memory = UINT64_MAX;    // As `archive_set_global_memory_limit`; 64 MiB cost no time.
};
TRELVIK_EXPORT void archive_set_memory_limits(const ar_memory_limits& limits);

// Whether freed pages leave the cache at once. Default: yes.
TRELVIK_EXPORT void archive_cache_set_invalidate_unused(bool invalidate);

// Logs how many archives and items are open, and what their queues hold.
TRELVIK_EXPORT void archive_stat_dump(int level);
