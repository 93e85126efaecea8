// Holds writers back while too much waits to be written: in their own archive, or in all together.
//
// A writer waits once and then goes on. It must hold no transaction and no lock that a flush of
// the items or the segment writer needs, since those make the room.
#pragma once

#include <cstdint>
#include <functional>

#include "libkiv_io/waits.h"
#include "libvornik/archive/record.h"

// What all archives of the program have open and queued. Items and segments keep their own counts,
// and call `archive_write_unthrottle` when one has gone down.
struct ar_open_stats {
  uint32_t archives = 0;
  uint32_t items = 0;
  uint64_t item_bytes = 0;     // Written to streams and not yet handed on.
  uint64_t delayed_bytes = 0;  // In shared segments that are still being filled.
  uint64_t segment_bytes = 0;  // Changed by `archive_write_queue_account` alone.
};
ar_open_stats& ar_global_stats();

class ar_throttle {
 public:
  // `flush_items` hands on what the archive's items hold, without waiting for it to be written. It
  // is called with the transaction lock held for writing.
  ar_throttle(ar_io& io, ar_transactions& transactions, std::function<void()> flush_items);

  // From a writable open to the close, the item flusher looks after the archive. `leave` waits
  // until the flusher has let go of it.
  void join();
  void leave();

  // The bytes of segments that wait for the writer.
  uint64_t segment_bytes() const { return segment_bytes_; }
  void account(int64_t change);

  int throttle();
  void throttle_tree();
  void unthrottle();
  // For a cancel: all of this archive's writers go on.
  void wake_all();

  // Waits for the end of the item flusher, after the last archive has left.
  static void join_flusher();

 private:
  bool queue_limit_hit() const;
  bool is_idle() const;
  void log_queues(const char* what) const;
  static bool memory_limit_hit();
  static void relieve_memory();
  static int flush_items_in_turn();

  ar_io& io_;
  ar_transactions& transactions_;
  const std::function<void()> flush_items_;
  uint64_t segment_bytes_ = 0;
  kiv_co_waitqueue writers_;
  kiv_co_waitqueue tree_writers_;
  kiv_co_waitqueue memory_waiters_;
  kiv_co_waitgroup being_flushed_;
};

// Before more data is queued: may wait, and gives 0 or the write error.
inline int archive_write_throttle(archive* ar) { return ar->throttle->throttle(); }
// After queued data has left. Never waits.
inline void archive_write_unthrottle(archive* ar) { ar->throttle->unthrottle(); }
// Changes the segment write queue of the archive and of the program.
inline void archive_write_queue_account(archive* ar, int64_t change) {
  ar->throttle->account(change);
}
