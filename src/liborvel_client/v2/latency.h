// The histograms of how long requests take, for the reports about an operation.
#pragma once

#include <cstdint>

#include "liborvel_client/records/metrics.h"

// Counts an answered request: the microseconds at the gateway, and all the others.
void orvel_v2req_account_latency(orvel_metrics& metrics, uint16_t fn_id, uint64_t gateway_us,
                                 uint64_t rest_us);
