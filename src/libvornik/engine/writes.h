// Writing pages. They queue up to a threshold and neighbours are written as one request: in append
// mode one request after the other, in rewrite mode side by side unless they overlap. Nothing here
// holds a fast writer back; its owner watches the queued bytes.
#pragma once

#include <cstdint>

#include "libvornik/engine/io.h"

// The bytes of all engines that are queued or being written.
uint64_t& ar_io_write_queue_sz();

// Queues a new page that is stamped and has its offset, and enters it into the cache; the caller
// keeps its reference and leaves the bytes alone. Never waits. Gives 0 or the stored write error.
//
// Fatal reports: a call while a sync runs; in append mode, a page that does not follow the one
// before; on object storage, an object that is not written from its start.
int ar_page_write(ar_io* io, uint8_t write_class, ar_page* page);

// Writes all that is queued, and syncs the volumes that are `written` and, if one was made, the
// directory. Gives 0 only if every page so far is durable; a failure is stored for good. One at a
// time. `flags` go to the files' `sync`.
int ar_io_write_sync_ex(ar_io* io, uint32_t flags);
inline int ar_io_write_sync(ar_io* io) { return ar_io_write_sync_ex(io, 0); }
// No page queued after this is durable before those queued so far. It is a sync in rewrite mode and
// on local directories. Elsewhere appends arrive in order, and on object storage it does nothing.
// What lies before it counts only with what follows. So after a failure it is still read back: if
// the lock was lost, another writer may have cut it off.
int ar_io_write_barrier(ar_io* io);
// Makes the directory's names durable now, where it has to be asked to.
int ar_io_sync_dir(ar_io* io, ar_error* error);

// Has what is queued written although it is below the threshold; not on object storage, where an
// object is written only once. Never waits.
void ar_io_write_kick(ar_io* io);
// This engine's share of `ar_io_write_queue_sz`.
inline uint64_t ar_io_write_pending_bytes(const ar_io* io) {
  return io->write.data.bytes + io->write.meta.bytes + io->write.in_flight;
}
// The part of it that only waits for its object to fill.
uint64_t ar_io_write_waiting_bytes(const ar_io* io);
// True while the engine has nothing that it would write now.
bool ar_io_write_is_starving(const ar_io* io);
// Kicks, and waits until all is written but what waits for its object to fill.
void ar_io_write_queue_wait_empty(ar_io* io);
// Writes what is queued and takes no more.
void ar_io_write_queue_fini(ar_io* io);

// Bytes a second, or the share of the time (below 100) that is spent writing. Each takes the other
// away, 0 is no limit, and object storage has none.
void ar_io_set_write_rate_limit(ar_io* io, uint32_t rate);
void ar_io_set_write_rate_percent(ar_io* io, uint32_t percent);

void ar_io_write_dump(int level, const ar_io* io);
