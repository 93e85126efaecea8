#pragma once

#include <vector>

#include "libkiv_io/waits.h"

struct v1_file;

// The coroutine that keeps the locks of a client's files alive: each is renewed 10 seconds after
// the gateway last confirmed it, or at once if its level is to be lowered, and several are at a
// time. A lock that the gateway refuses to renew is left alone; the next append to its file, or
// read of it, tells the caller.
class v1_lock_renewer {
 public:
  // Runs under `context`, which outlives the renewer.
  explicit v1_lock_renewer(kiv_context* context) : context_(context) {}

  void start();
  // Waits for the coroutine's end. No file may be left.
  void stop();

  // The gateway has just confirmed the file's lock: takes it on for the next renewal.
  void note_renewed(v1_file& file);

  // Takes the file on without moving the time of its renewal, or lets go of it.
  void add(v1_file& file);
  void remove(v1_file& file);

  // Lets go of a file that is being closed, and waits until no renewal touches it.
  void forget(v1_file& file);

  // Renews the file's lock for the caller, under his context. No other renewal of it may run.
  int renew_now(v1_file& file);

  // Waits, cancellably, until no renewal of the file runs.
  static kiv_sys_result wait_while_renewing(v1_file& file);

 private:
  int renew_locks_periodically();
  v1_file* next_due() const;
  void start_renewal(v1_file& file);
  void renew_lock(v1_file& file);
  void end_renewal(v1_file& file);

  kiv_context* const context_;
  std::vector<v1_file*> files_;
  unsigned renewals_ = 0;  // That run.
  kiv_co_waitqueue changed_;
  kiv_co_ref coroutine_;
};
