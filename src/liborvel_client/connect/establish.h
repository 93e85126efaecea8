// Making connections. The first one resolves the gateway's name (or the proxy's) and races its
// addresses, two at a time; further ones go to the address that won, until that stops working.
#pragma once

#include <cstdint>
#include <vector>

#include "libkiv_io/netaddr.h"
#include "platform/export.h"

struct orvel_client;

// Makes one round of attempts of `timeout_ms` each. On success there is a new idle connection in
// the session, or somebody else has just made one. After a failure that a new credential or host
// may cure, the renew callback has run.
int orvel_connection_pool_grow(orvel_client& client, uint32_t timeout_ms);

// Puts addresses into an order that depends on the seed alone, so that an account keeps to one node
// of the gateway while different accounts spread over all.
TRELVIK_EXPORT void order_netaddrs(std::vector<kiv_netaddr>& addresses, uint32_t seed);
