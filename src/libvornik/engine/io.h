// The I/O engine of one archive: it binds the archive's address space to a storage, and moves pages
// between that and the cache. This header has the record, binding, locks and sizes; the work is in
// reads.h, writes.h, volumes.h and retry.h, and most callers want pagevec.h.
//
// Everything runs in a coroutine of the engine's process and gives 0 or an archive code, unless it
// says otherwise. An `ar_error*` may be null.
#pragma once

#include <array>
#include <cstdint>
#include <functional>
#include <map>
#include <optional>
#include <span>
#include <string>
#include <vector>

#include "libkiv_io/context.h"
#include "libkiv_io/coroutine.h"
#include "libkiv_io/list.h"
#include "libkiv_io/locks.h"
#include "libkiv_io/waits.h"
#include "libvornik/base/time_stat.h"
#include "libvornik/engine/rate.h"
#include "libvornik/error.h"
#include "libvornik/handles.h"
#include "libvornik/io_mode.h"
#include "libvornik/pages/cache.h"

struct ar_io;

inline constexpr uint64_t AR_IO_NO_SPLIT = UINT64_MAX;
inline constexpr uint64_t AR_IO_DEFAULT_OBJECT_SIZE = 16 << 20;

// A file that holds the archive from `start` up to the next volume's, or one object. A record need
// not be among the engine's: `ar_vol probe(7)` serves to open, and close, the file of volume 7.
struct ar_vol {
  static constexpr uint32_t kObject = UINT32_MAX;  // The index of every object.

  explicit ar_vol(uint32_t its_index = 0, uint64_t its_start = 0)
      : index(its_index), start(its_start) {}

  uint32_t index;
  uint64_t start;
  bool written = false;        // Changed since its last sync: the next one syncs it.
  bool is_new = false;         // Has no file yet. The first write makes it.
  bool mark_tried = false;     // `vol_mark_earlier` has done what it can.
  ar_io_file* file = nullptr;  // Owned; null while it is closed.
  kiv_co_mutex mutex;          // Held while the file is opened, grown or closed.

  // For `ar_vol_use`.
  uint32_t users = 0;
  bool keeps_open = false;  // By `vol_open`, until it is closed.
  int sync_error = 0;       // Of a sync before the file was closed. The next sync gives it.
  cd_list idle_link;
  std::optional<kiv_stat> closed;  // What was closed or listed, and has to be found again.
  bool synced = false;             // Since the last `vol_check_names`.
  // Of the file: with this one it still belonged to the archive.
  uint64_t checked_version = 0;
};

// A sequential reader that is being read ahead of.
struct ar_read_flow {
  uint64_t start = 0;
  uint64_t ahead = 0;  // The last stretch that was asked for is [ahead, end).
  uint64_t end = 0;
};

// Pages that scattered readers have asked for one after the other.
struct ar_read_run {
  uint64_t start = 0;
  uint64_t end = 0;
};

struct ar_io_read_queue {
  explicit ar_io_read_queue(ar_io* owner) : io(owner) {}

  size_t queued() const { return round.size() + arrived.size(); }

  ar_io* io;
  // Reads go by offset, in rounds: what arrives during one waits for the next, so that a steady
  // demand for low offsets keeps nobody waiting at the end.
  std::vector<ar_page*> round;  // The next one comes last.
  std::vector<ar_page*> arrived;
  uint64_t in_flight = 0;  // Bytes.
  uint64_t threshold = 1;
  kiv_co_ref coroutine;
  kiv_co_waitqueue idle;
  bool read_ahead = false;
  // Of both, the one used last comes first.
  std::vector<ar_read_flow> flows;
  std::vector<ar_read_run> runs;
  ar_rate_shaper rate;
  ar_perf_time_stat busy;
};

// Pages in the order of their arrival.
struct ar_io_write_queue {
  cd_list pages;
  uint64_t bytes = 0;
};

struct ar_io_write_state {
  // Writing begins when a queue holds this much; on object storage, a whole object.
  uint64_t threshold = AR_IO_MAX_REQUEST;
  int error = 0;  // The first failure of a write or a sync. All later ones give it.
  // Called after each request. It must not wait.
  std::function<void()> done;
  ar_perf_time_stat busy;

  // The rest is the engine's.
  ar_io_write_queue data;
  ar_io_write_queue meta;
  uint64_t queued_end = 0;  // No queued page lies beyond it.
  uint64_t in_flight = 0;   // Bytes.
  cd_list requests;         // Those under way.
  bool flushing = false;    // A sync runs, or the queues are closed.
  bool kicked = false;
  std::vector<ar_io_range> lost;  // What failed requests should have written.
  bool names_changed = false;     // A file may have been made since the directory's last sync.
  kiv_co_mutex making;            // Held while the files of new volumes are made.
  kiv_co_ref coroutine;
  kiv_co_waitqueue progress;  // Woken at the end of each request.
  ar_rate_shaper rate;
};

struct ar_written_page {
  uint64_t offset;
  uint32_t crc;
};

struct ar_io_retry_state {
  uint32_t timeout_ms = 0;  // How long reopening is tried; 0 for once.
  // The owner's check that the storage still holds its archive. All volumes are closed and all I/O
  // is held while it runs: it reads through file handles, never through the cache.
  std::function<int()> check;
  ar_error error;   // The details of what failed while reopening.
  int failure = 0;  // Once set, it is the result of all I/O.

  // The rest is the engine's.
  kiv_co_ref coroutine;
  int cause = 0;  // Of the reopen that is under way.
  int last_cause = 0;
  uint64_t pages_moved = 0;       // Read or written, not only queued.
  uint64_t last_pages_moved = 0;  // At the last good reopen.
  // Since the last good sync that was no barrier, oldest first.
  std::vector<ar_written_page> written;
};

// Born unbound and read-only. Once bound, it needs `ar_io_fini` before its end.
struct ar_io {
  ar_page_cache* cache = ar_get_global_page_cache();
  ar_file_page_index* file_index = nullptr;
  uint32_t id = 0;  // For log lines.

  // The owner may set these.
  uint64_t file_size = 0;  // The end of what was written; in append mode the next write goes there.
  uint64_t allocated_size = 0;  // The engine moves it only when it binds a file or truncates.
  uint64_t meta_area_end = 0;
  uint64_t data_area_start = 0;  // Pages below it have a queue of their own, which goes first.
  bool ignore_crc_errors = false;
  bool direct = true;  // Changes nothing.
  bool check_write_protection = false;
  bool delete_on_close = false;

  ar_io_dir* dir = nullptr;
  std::string name;
  std::string path;
  ar_mode mode = AR_MODE_READONLY;
  uint32_t features = 0;  // `ar_io_feature` bits.
  uint64_t split_size = AR_IO_NO_SPLIT;
  uint64_t max_file_size = UINT64_MAX;  // The storage allows no larger ones.
  // The owner's look whether this open volume is still one of its archive, and the commit that it
  // stands on in its place: else AR_ERR_CHANGED. It is asked in the middle of a request, and reads
  // through file handles.
  std::function<int(const ar_vol&)> check_owner;
  uint64_t open_time_ms = 0;
  ar_io_file* lock_file = nullptr;
  std::map<uint64_t, ar_vol> volumes;  // By start.

  ar_error error;  // The details of the first failure.
  ar_io_stats stats;
  // The engine's own coroutines run under it.
  kiv_context_ref context = kiv_context_alloc(nullptr);
  // Shared by all who use a volume's file, since a reopen or a truncation, which hold it alone,
  // close files. Whoever holds it must not wait for a page or a sync.
  kiv_co_rwlock io_lock;
  ar_io_read_queue read{this};
  ar_io_write_state write;
  ar_io_retry_state retry;
};

// Makes an engine that is unbound, or was shut down, as new: its callbacks and settings go too.
void ar_io_init(ar_io* io);
// Writes what is queued (without a sync), waits for all I/O, deletes the files if it was told to
// and lets go of the storage. The first failure's details move to `error`. It gives the failure of
// unlocking or closing, not the write error. Safe on an unbound engine, and twice.
int ar_io_fini(ar_io* io, ar_error* error);

// Binding; once.

// Takes a reference to `dir`. Nothing is opened yet. The name of a later volume stands for its
// archive; `vol_check_name` tells whether it is one.
void ar_io_set_dir(ar_io* io, ar_io_dir* dir, const std::string& name, ar_mode mode);
// After success the engine owns the file, and has its size.
int ar_io_set_file(ar_io* io, ar_mode mode, ar_io_file* file);
// A nameless file in `folder` (null: the temporary one), in rewrite mode.
int ar_io_set_temp_file(ar_io* io, const char* folder);

// Gives an open file of `size` bytes to a volume that has none; the archive now ends with it.
void ar_io_set_file_vol(ar_io* io, ar_io_file* file, uint64_t size, uint32_t index);
// The size of volumes or objects, rounded down to pages. Less than a page gives the default: no
// split, or AR_IO_DEFAULT_OBJECT_SIZE. Before binding it is only stored.
void ar_io_set_split_size(ar_io* io, uint64_t size);

// The cache.

// `ar_page_alloc` of the engine's cache; a failure is logged.
int ar_page_alloc(ar_io* io, std::span<ar_page*> pages);
// One new page; none without memory.
ar_page_ref ar_page_alloc(ar_io* io);
inline ar_page_ref ar_page_alloc_shrinked(ar_io* io) { return ar_page_alloc_shrinked(io->cache); }
// Drops the file's cached pages, all but those that are still being written, so that what is read
// next comes from the storage. A page that somebody holds stays as it is for its holder.
void ar_io_forget_pages(ar_io* io);

// Locks.

ar_lock_kind ar_mode_to_lock(ar_mode mode);
// Opens "<name>/.lock", which from now on is what `ar_io_lock` locks. A local reader goes on
// without it if it is missing: a folder that was copied from object storage can be read as it is.
int ar_io_open_lock_file(ar_io* io, bool create, ar_error* error);
// Without a lock file it locks volume 0, which is opened unless it is open. A reader who meets a
// writer's exclusive lock tries again for a second.
int ar_io_lock(ar_io* io, ar_lock_kind kind, ar_error* error);

// Giving space back. Both are AR_ERR_NOT_SUPPORTED where the storage cannot.

// Cuts the archive at a page border, and deletes the volumes that begin behind it.
int ar_io_trunc(ar_io* io, uint64_t size, ar_error* error);
int ar_io_punch_hole(ar_io* io, uint64_t length, uint64_t offset, ar_error* error);

// Ends the engine's waits and all its I/O with AR_ERR_CANCELED, now and from now on. Never waits.
void ar_io_cancel(ar_io* io);
inline int ar_io_is_canceled(const ar_io* io) {
  return kiv_context_is_canceled(io->context.get()) ? AR_ERR_CANCELED : 0;
}

// Questions.

inline const std::string& ar_io_get_path(const ar_io* io) { return io->path; }
inline char ar_io_path_sep(const ar_io* io) {
  return io->features & AR_IO_BACKSLASH_PATHS ? '\\' : '/';
}
inline uint64_t ar_io_get_archive_size(const ar_io* io) { return io->allocated_size; }
inline const ar_io_stats* ar_io_get_stats(const ar_io* io) { return &io->stats; }
inline uint64_t ar_io_get_bytes_read(const ar_io* io) {
  return io->stats.pages_read * AR_PAGE_SIZE;
}
inline uint64_t ar_io_get_bytes_written(const ar_io* io) {
  return io->stats.pages_written * AR_PAGE_SIZE;
}
inline bool ar_io_is_file_tail(const ar_io* io, uint64_t offset, uint64_t length) {
  return offset + length == io->allocated_size;
}
inline bool ar_io_is_object_storage(const ar_io* io) { return io->features & AR_IO_OBJECT_STORAGE; }
inline bool ar_io_is_multivolume(const ar_io* io) { return io->features & AR_IO_MULTIVOLUME; }
inline bool ar_io_reopen_enabled(const ar_io* io) {
  return io->features & AR_IO_REOPEN_AFTER_ERROR;
}
inline bool could_be_write_protected(const ar_io* io) {
  return io->mode == AR_MODE_APPEND && ar_io_is_multivolume(io) && io->check_write_protection;
}
bool error_is_write_protected(int code, const ar_io* io, const ar_error* error);

// Log lines.
void ar_io_dump(int level, const ar_io* io);
void ar_io_stats_dump(int level, const ar_io* io);
