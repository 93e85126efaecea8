#pragma once

#include <cstdint>
#include <functional>
#include <optional>
#include <set>
#include <string>
#include <vector>

#include "libkiv_io/error.h"
#include "libkiv_io/waits.h"
#include "libvornik/handles.h"

// A directory handle that hands every call on to another, notes it, and on request lets it fail,
// shortens it or holds it back. It is made, used and ends in coroutines, and must outlive all who
// use the handle or its files.
//
//     FaultyDir faulty(local);
//     faulty.Nth("write", 2, {.error = KIV_ERR_NO_SPACE});
//     ar_io_set_dir(&io, faulty.get(), "a.qmrf", AR_MODE_APPEND);
class FaultyDir {
 public:
  struct Call {
    // Of a file: "open", "size", "read", "write", "sync", "trunc", "punch", "lock", "close".
    // Of the directory: "list", "stat", "rename", "unlink", "unlink_commit", "mkdir", "rmdir",
    // "sync_dir".
    std::string op;
    std::string name;
    uint64_t offset = 0;  // For "trunc" the size, for "open" the flags.
    uint64_t length = 0;
  };

  // The default carries the call out.
  struct Fate {
    kiv_err error = KIV_ERR_OK;
    bool carried_out = false;       // Although it fails. A "close" always is.
    std::optional<uint32_t> count;  // A read or write moves no more than this.
    bool held = false;              // First, until `Release`; a cancellation lets it fail.
  };

  // Takes a reference of its own. The handle has the same path, features and slots, and the test
  // may change them before it is used.
  explicit FaultyDir(ar_io_dir* inner);
  FaultyDir(const FaultyDir&) = delete;
  FaultyDir& operator=(const FaultyDir&) = delete;
  // Fails the test if a reference or a file has not come back.
  ~FaultyDir();

  ar_io_dir* get() const { return handle_; }

  // Is asked about each call, in the caller's coroutine; it may wait.
  std::function<Fate(const Call&)> judge;
  // Sets a judge who gives that fate to the nth such call from now on, 1 for the next, or to all.
  void Nth(const std::string& op, int nth, const Fate& fate);
  void Every(const std::string& op, const Fate& fate);

  // Lets the calls go on that are held now.
  void Release() { kiv_co_waitqueue_wakeup_all(held_); }
  bool Holds() const { return !kiv_co_waitqueue_empty(held_); }

  // Without it, files that are opened have no `preadv` and `pwritev`.
  bool vectored = true;

  std::vector<Call> calls;  // In the order of their beginning.
  // Those with one of these `ops`, each as "op name".
  std::vector<std::string> Trace(const std::set<std::string>& ops) const;

 private:
  struct Slots;

  ar_io_dir* const inner_;
  ar_io_dir* const handle_;
  int open_files_ = 0;
  kiv_co_waitqueue held_;
};
