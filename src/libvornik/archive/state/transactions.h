// What keeps a commit from seeing half a change, and what it learns of the changes: that there
// were any, and the first that failed.
//
// Transactions run side by side and keep only commits out. They do not nest: a commit that waits
// between the two would block the inner one.
#pragma once

#include <utility>

#include "libkiv_io/locks.h"
#include "libvornik/archive/record.h"

class ar_transactions {
 public:
  explicit ar_transactions(const ar_io& io) : io_(io) {}

  // The archive's own, else the I/O engine's.
  int write_error() const;
  int own_write_error() const { return write_error_; }
  // Stores a failure unless one is stored, and gives `result` back.
  int record(int result) {
    if (result < 0 && write_error_ == 0) write_error_ = result;
    return result;
  }
  void replace_write_error(int code) { write_error_ = code; }

  // Whether the next commit has a header to write.
  bool dirty() const { return dirty_; }
  void mark_dirty() { dirty_ = true; }
  void mark_clean() { dirty_ = false; }

  // A transaction holds this for reading; a commit and the item flusher hold it for writing.
  kiv_co_rwlock transaction_lock;
  kiv_co_rwlock commit_lock;
  // Other writers wait here for the one that upgrades the format.
  kiv_co_mutex upgrade_mutex;

 private:
  const ar_io& io_;
  int write_error_ = 0;
  bool dirty_ = false;
};

inline void archive_set_write_error(archive* ar, int code) { ar->transactions->record(code); }

inline bool ar_in_transaction(const archive* ar) {
  return kiv_co_is_read_locked(ar->transactions->transaction_lock);
}

inline void ar_transaction_start(archive* ar) { ar->transactions->transaction_lock.lock_shared(); }
// A negative `result` becomes the write error; a positive one is a fatal report.
void ar_transaction_finish_readonly(archive* ar, int result);
// The same, and the header is dirty.
void ar_transaction_finish(archive* ar, int result);

// A transaction for a scope. One that is left without `finish` was a refusal: it marks nothing.
//
//     ar_transaction transaction(ar);
//     if (wrong_slice) return AR_ERR_NOT_CURRENT_SLICE;
//     return transaction.finish(change_the_maps());
class ar_transaction {
 public:
  explicit ar_transaction(archive* ar) : ar_(ar) { ar_transaction_start(ar); }
  ar_transaction(const ar_transaction&) = delete;
  ar_transaction& operator=(const ar_transaction&) = delete;
  ~ar_transaction() {
    if (ar_ != nullptr) finish_readonly(0);
  }

  // Both end it at once and give `result` back.
  int finish(int result) {
    ar_transaction_finish(std::exchange(ar_, nullptr), result);
    return result;
  }
  int finish_readonly(int result) {
    ar_transaction_finish_readonly(std::exchange(ar_, nullptr), result);
    return result;
  }

 private:
  archive* ar_;
};

// Waits for the running transactions and keeps new ones out.
void ar_commit_start(archive* ar);
void ar_commit_finish(archive* ar);

// The same for a scope.
class ar_commit_locks {
 public:
  explicit ar_commit_locks(archive* ar) : ar_(ar) { ar_commit_start(ar); }
  ar_commit_locks(const ar_commit_locks&) = delete;
  ar_commit_locks& operator=(const ar_commit_locks&) = delete;
  ~ar_commit_locks() { ar_commit_finish(ar_); }

 private:
  archive* const ar_;
};
