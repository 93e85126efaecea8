// File data travels in samples: a 32-bit header, and then the bytes unless they are all zero. After
// the last sample of a request the gateway sends a code. Failures are recorded on the request.
#pragma once

#include <sys/uio.h>

#include <cstdint>
#include <vector>

#include "libkiv_io/bufqueue.h"

struct v1req;

struct v1_sample_header {
  static constexpr uint32_t kMaxSize = (1u << 30) - 1;

  uint32_t size = 0;
  bool is_zero = false;
  bool is_last = false;
};

// The pieces of memory that hold a range of a queue.
using v1_payload = std::vector<iovec>;
v1_payload v1_payload_of(const bufqueue& queue, size_t offset, size_t size);
bool v1_is_all_zero(const v1_payload& payload);

// Sends header and payload in one write.
int v1_send_sample(v1req& req, const v1_sample_header& header, const v1_payload& payload = {});

int v1_recv_sample_header(v1req& req, v1_sample_header& header);

// Reads the code that follows a last sample into `req.gateway_code`, and returns its negated
// runtime number, or the failure to read it.
int v1_recv_final_code(v1req& req);
