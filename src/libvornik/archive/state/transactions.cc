#include "libvornik/archive/state/transactions.h"

#include "libkiv_io/bug.h"
#include "libvornik/engine/io.h"

int ar_transactions::write_error() const {
  return write_error_ != 0 ? write_error_ : io_.write.error;
}

int archive_get_write_error(const archive* ar) { return ar->transactions->write_error(); }

void ar_transaction_finish_readonly(archive* ar, int result) {
  KIV_ASSERT(result <= 0);
  ar->transactions->record(result);
  ar->transactions->transaction_lock.unlock_shared();
}

void ar_transaction_finish(archive* ar, int result) {
  ar->transactions->mark_dirty();
  ar_transaction_finish_readonly(ar, result);
}

void ar_commit_start(archive* ar) {
  ar->transactions->commit_lock.lock();
  ar->transactions->transaction_lock.lock();
}

void ar_commit_finish(archive* ar) {
  ar->transactions->transaction_lock.unlock();
  ar->transactions->commit_lock.unlock();
}
