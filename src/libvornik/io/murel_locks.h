// The locks of the archives in a directory on object storage. The client library knows one lock for
// a session, that is, for all of them. So the directory keeps account of its files, and its session
// holds the strongest lock that any of them needs.
#pragma once

#include <functional>
#include <map>
#include <optional>

#include "libkiv_io/locks.h"
#include "libvornik/handles.h"

class murel_locks {
 public:
  // Asks the library for a lock: 0 or a negated runtime error number.
  using ask_library = std::function<int(ar_lock_kind)>;

  // Gives the file this lock in place of the one it has. KIV_ERR_LOCKED if another file of the same
  // path is in the way. After a failure the file has the lock that it had.
  int change(const ar_io_file* file, ar_lock_kind kind, const ask_library& ask);
  // Gives up what the file has, before it is closed. What the library still holds after a failure
  // goes with the next change.
  void forget(const ar_io_file* file, const ask_library& ask);

 private:
  bool clashes(const ar_io_file* file, ar_lock_kind kind) const;
  ar_lock_kind strongest() const;
  void note(const ar_io_file* file, ar_lock_kind kind);

  kiv_co_mutex changing_;
  std::map<const ar_io_file*, ar_lock_kind> held_;         // Without AR_LOCK_NONE.
  std::optional<ar_lock_kind> of_session_ = AR_LOCK_NONE;  // Unknown after a failure.
};
