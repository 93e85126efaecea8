// A client's requests as metrics of libkiv_stats: the outcome and the latencies of each request of
// protocol version 2, and the bytes that its connections have moved. Event loop only.
//
//     msr_stat* set = zeph_ereq_stat_alloc(&registry);
//     orvel_client_set_ereq_stat(client, set);
//     …
//     orvel_client_put(client);
//     msr_stat_free(set);
#pragma once

#include "platform/export.h"

struct kiv_stats_registry;
struct msr_stat;
struct orvel_client;

// Makes the families "orvel_errs", "orvel_latency_ms", "orvel_sent_bytes" and "orvel_recv_bytes".
TRELVIK_EXPORT msr_stat* zeph_ereq_stat_alloc(kiv_stats_registry* registry);

// Makes "zeph_v2_ireq_errs" and "zeph_v2_ireq_latency_ms", for a peer that serves requests.
TRELVIK_EXPORT msr_stat* zeph_ireq_stat_alloc(kiv_stats_registry* registry);

// Frees the set and its families, which no client may count in any more. Accepts null.
TRELVIK_EXPORT void msr_stat_free(msr_stat* set);

// Makes the client count in `set`, which any number of clients may share; null ends that.
TRELVIK_EXPORT void orvel_client_set_ereq_stat(orvel_client* client, const msr_stat* set);
