// What the open, the close and the bottleneck timer log and check of an archive as a whole.
// statistics.h and inspect.h (`archive_describe`) have the exported part.
#pragma once

#include <cstdint>

#include "libvornik/inspect.h"
#include "libvornik/statistics.h"

// The bytes of the first and the current header with their commit pages, and on object storage
// those that no page will ever use.
uint64_t headers_size(const archive* ar);
uint64_t reserved_size(const archive* ar);

// Logs and gives AR_ERR_INVALID_PARAMS unless `total` accounts for the whole archive.
int check_space_usage(archive* ar, uint64_t total);
// The line with the slice count and the sizes.
void archive_space_usage_dump(int level, archive* ar, const ar_space_usage& usage);

// What has been read and written, if anything was since the last bottleneck update.
void archive_state_dump(int level, archive* ar);

// The first call, at the end of the open, starts the timer that makes the later ones;
// `ar->statistics->stop_timer()` ends it.
void ar_update_bottleneck(archive* ar);
