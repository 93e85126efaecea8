#include "libvornik/io/murel_locks.h"

#include <algorithm>
#include <mutex>

bool murel_locks::clashes(const ar_io_file* file, ar_lock_kind kind) const {
  return kind != AR_LOCK_NONE && std::any_of(held_.begin(), held_.end(), [&](const auto& other) {
           // A writer stands beside readers, an exclusive lock alone.
           return other.first != file && other.first->path == file->path &&
                  other.second + kind >= AR_LOCK_EXCLUSIVE;
         });
}

ar_lock_kind murel_locks::strongest() const {
  ar_lock_kind kind = AR_LOCK_NONE;
  for (const auto& [file, held] : held_) kind = std::max(kind, held);
  return kind;
}

void murel_locks::note(const ar_io_file* file, ar_lock_kind kind) {
  if (kind == AR_LOCK_NONE) {
    held_.erase(file);
  } else {
    held_[file] = kind;
  }
}

int murel_locks::change(const ar_io_file* file, ar_lock_kind kind, const ask_library& ask) {
  const kiv_sys_result free = kiv_co_mutex_lock_cancelable(changing_);
  if (free.failed()) return free.to_err();
  const std::lock_guard one_at_a_time(changing_, std::adopt_lock);
  if (clashes(file, kind)) return -KIV_ERR_LOCKED;

  const auto held = held_.find(file);
  const ar_lock_kind before = held != held_.end() ? held->second : AR_LOCK_NONE;
  note(file, kind);
  if (strongest() == of_session_) return 0;
  const int result = ask(strongest());
  if (result >= 0) {
    of_session_ = strongest();
    return 0;
  }
  of_session_.reset();
  note(file, before);
  return result;
}

void murel_locks::forget(const ar_io_file* file, const ask_library& ask) {
  if (!held_.contains(file)) return;
  change(file, AR_LOCK_NONE, ask);
  note(file, AR_LOCK_NONE);
}
