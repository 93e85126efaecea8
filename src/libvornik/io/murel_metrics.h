// The metrics of object storage. Without a registry nothing here does anything.
#pragma once

#include <cstdint>

// Makes those that this kind of storage has, unless they are made. The client library is loaded.
void murel_make_metrics(uint32_t storage_type);

void murel_count_error_response(uint32_t http_status);
