#pragma once

#include <cstdint>

#include "libkiv_io/bufqueue.h"
#include "libkiv_io/list.h"
#include "libkiv_io/poisoned.h"

struct msr_conn;

// What a request to the gateway has in every protocol version.
struct msr_req : poisoned_when_freed {
  cd_list link;
  msr_conn* conn = nullptr;  // While the request runs.
  uint64_t seq = 0;          // The request's number.
  uint64_t fn_id = 0;
  bufqueue args;  // The body, until it is sent.
  int err = 0;    // The first failure.
};
