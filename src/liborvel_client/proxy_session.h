// Proxy sessions: a program that holds a client passes on whole requests of other parties.
//
// All of this needs protocol version 2 (else -KIV_ERR_NOT_SUPPORTED), and makes one attempt. The
// library keeps no record of proxy sessions. They end with the client's own session, which the open
// and a passed request report as -KIV_ERR_NO_LEASE.
#pragma once

#include <array>
#include <cstdint>
#include <string>
#include <vector>

#include "platform/export.h"

struct orvel_client;

// The high half first.
using orvel_proxy_session_id = std::array<uint64_t, 2>;

// The meaning of these, and of the features, is the gateway's.
struct orvel_proxy_session_entry {
  std::string name;
  uint32_t kind = 0;
  uint64_t value = 0;
};

// The two parts of a frame's payload (docs/storage-protocol-2.md).
struct orvel_proxy_payload {
  std::string hdr;
  std::string aligned;
};

struct orvel_proxy_request {
  uint16_t fn_id = 0;
  uint64_t ttl_us = 600'000'000;  // After this it ends with -KIV_ERR_TIMEOUT.
  orvel_proxy_payload args;
  orvel_proxy_payload resp;  // Set by success.
};

TRELVIK_EXPORT int orvel_proxy_session_open(orvel_client* client, const orvel_proxy_session_id& id,
                                            const std::vector<orvel_proxy_session_entry>& entries,
                                            uint64_t features);

// If this fails the client's session is reset, which is the other way to end the proxy session.
TRELVIK_EXPORT int orvel_proxy_session_close(orvel_client* client,
                                             const orvel_proxy_session_id& id);

// Returns the gateway's error for the request, or 0. -KIV_ERR_INVALID_PARAMS if no frame can carry
// it.
TRELVIK_EXPORT int orvel_proxy_session_submit_req(orvel_client* client,
                                                  const orvel_proxy_session_id& id,
                                                  orvel_proxy_request* request);
