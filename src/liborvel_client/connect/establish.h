// Making connections. The first one resolves the gateway's name (or the proxy's) and races its
// addresses, two at a time; further ones go to the address that won, until that stops working.
#pragma once

#include <cstdint>
#include <functional>
#include <span>

#include "libkiv_io/netaddr.h"

struct orvel_client;

// Whether there is a connection, or the last one has just ended and nobody has failed to replace
// it.
bool orvel_connection_is_likely(const orvel_client& client);

// Makes one round of attempts of `timeout_ms` each. On success there is a new connection in
// the session, or somebody else has just made one. After a failure that a new credential or host
// may cure, the renew callback has run.
int orvel_connection_pool_grow(orvel_client& client, uint32_t timeout_ms);

// The time for each attempt of round number `round` (from 1).
uint32_t orvel_connect_timeout_ms(const orvel_client& client, int round);

// Runs `connect`, which is given that time, round after round until the caller's deadline, and then
// returns the failure that it kept meeting.
int orvel_connect_with_retries(orvel_client& client, const std::function<int(uint32_t)>& connect);

// Makes the first connection unless it has been made, so that the client has its protocol. Every
// operation begins with this. The client must be set up.
int orvel_srv_caps_wait_avail(orvel_client& client);

// One after the other, they put addresses into an order that depends on the seed alone, so that an
// account keeps to one node of the gateway while different accounts spread over all.
void sort_netaddrs(std::span<kiv_netaddr> addresses);
void shuffle_netaddrs(std::span<kiv_netaddr> addresses, uint32_t seed);
