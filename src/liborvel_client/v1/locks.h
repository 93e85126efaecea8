// The lock under which the gateway holds every open file: taking it, changing its level, renewing
// it and giving it back.
#pragma once

#include <cstdint>

#include "libkiv_io/waits.h"
#include "liborvel_client/v1/lease_date.h"

struct v1_file;

struct v1_lock {
  uint64_t id = 0;  // 0: none is held.
  int level = 0;
  int wanted_level = 0;  // What the next renewal asks for.
  bool is_changing = false;
  v1_lease_date asked;  // The last time with success.

  // For the renewer.
  uint64_t due_ms = 0;
  int last_renewal_result = 0;
  kiv_context_ref renewal;  // The context of a renewal that runs, else none.
  kiv_co_waitqueue renewal_ended;
};

// Opens the file on the gateway with the kOrvelOpen `flags`, and takes over its lock and its
// information. Unless it is a proxy handle, waits while another holds the lock.
int orvel_file_lock_and_stat(v1_file& file, int flags);

// Renews the lock at its wanted level. Retries until the caller's deadline.
int orvel_lock_renew(v1_file& file);

int orvel_v1_file_change_lock_level(v1_file& file, int level);

// Returns 0 if the file has been locked from its open until now, and so nobody can have changed
// what was read from it. Asks the gateway only if the lock may have lapsed since it was last
// renewed.
int orvel_lock_confirm(v1_file& file);

// A lock that the gateway no longer knows counts as given back.
int orvel_lock_release(v1_file& file);
