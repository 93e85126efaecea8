// Object storage as a back end: objects are files, and names that end in '/' are folders. It is
// reached through the client library libmurel_client.so, which is no part of this system and is
// loaded at the first opening.
//
// An object is written whole, in one call at offset 0 (elsewhere: KIV_ERR_INVALID_PARAMS), and read
// by ranges. `stat` tells only that it exists. `unlink_file` takes effect at `unlink_commit`.
// `mkdir` of "/" makes the container, and `rmdir` acts only when it is recursive. Files of one
// path lock each other out through one handle; between handles the strongest lock of any file of
// the handle holds for its whole directory. Renaming, truncating and asking for a size are
// KIV_ERR_NOT_SUPPORTED.
//
// A request has no time limit but its context's. Cancelling one has all that are under way on the
// same directory sent again. A failure replaces what the error record held.
#pragma once

#include <cstdint>
#include <string>

#include "libvornik/handles.h"
#include "platform/export.h"

struct kiv_stats_registry;

// In a coroutine. `storage_type`, `settings`, `value` and `location` reach the client library
// unchanged.
// KIV_ERR_NOT_SUPPORTED without the library; KIV_ERR_INVALID_PARAMS if it refuses the location.
TRELVIK_EXPORT int ar_io_open_murel_dir(uint32_t storage_type, void* settings, uint32_t value,
                                        const std::string& location, ar_io_dir** dir,
                                        ar_error* error);

// From the next opening on, the client library's counters are published in `registry` (null:
// nowhere), which must live until it is replaced here. Those in the previous one are removed. On
// the event loop, or while neither object storage nor an exporter is at work.
TRELVIK_EXPORT void ar_io_murel_set_stats_registry(kiv_stats_registry* registry);
