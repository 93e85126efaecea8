// Telling the gateway about the client's work. A gateway that speaks version 1 is told nothing.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "platform/export.h"

struct orvel_client;

// What the program is doing, such as a backup or a restore. The numbers are the gateway's.
using orvel_metric_op = uint32_t;

// Reports in the background that the operation has begun, and from then on every ten hours the
// bytes read and written and how long the requests took. Ends the reports of an earlier operation.
TRELVIK_EXPORT void orvel_client_operation_begin(orvel_client* client, orvel_metric_op op);

// Has the last report sent, and waits up to 30 seconds for that.
TRELVIK_EXPORT void orvel_client_operation_succeeded(orvel_client* client);

struct orvel_metrics_entry {
  uint16_t id = 0;
  std::vector<uint64_t> values;
};

// One attempt to send a report of the caller's own, with at least one entry. -KIV_ERR_NOT_SUPPORTED
// under version 1.
TRELVIK_EXPORT int orvel_report_metrics(orvel_client* client, orvel_metric_op op,
                                        const std::vector<orvel_metrics_entry>& entries);

// Sends a text about the client's system, which is not logged. Under version 1 it is
// -KIV_ERR_NOT_SUPPORTED.
TRELVIK_EXPORT int orvel_sysinfo(orvel_client* client, const std::string& text);
