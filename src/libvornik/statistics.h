// Where an archive's space and time go. All functions run on the archive's process, on an opened
// archive, and never wait.
#pragma once

#include <cstdint>

#include "platform/export.h"

struct archive;

// In bytes.
struct ar_space_usage {
  uint64_t meta = 0;         // Trees, filters, headers.
  uint64_t data = 0;         // The pages of all segments.
  uint64_t deallocated = 0;  // Takes no room on the storage.
  uint64_t unused = 0;       // Freed, and still takes room.
  uint64_t total = 0;        // `meta`, `data`, `deallocated` and `unused`.
  uint64_t compressed = 0;   // What `data` would be without deduplication.
  uint64_t user = 0;         // The stored bytes as they were given.
};

TRELVIK_EXPORT void archive_get_space_usage(archive* ar, ar_space_usage* usage);

// The stage that was busy for more than half of the last half minute; if none was, the source.
enum ar_bottleneck : uint32_t {
  AR_BOTTLENECK_UNKNOWN = 0,
  AR_BOTTLENECK_SOURCE = 1,
  AR_BOTTLENECK_COMPRESSION = 2,
  AR_BOTTLENECK_DECOMPRESSION = 3,
  AR_BOTTLENECK_WRITE = 4,
  AR_BOTTLENECK_READ = 5,
};

TRELVIK_EXPORT uint32_t archive_get_bottleneck(archive* ar);
// Null for a number that is none. Any thread.
TRELVIK_EXPORT const char* archive_get_bottleneck_str(uint32_t bottleneck);
// The level at which a change of the bottleneck is logged; 6 at first. Also before the open.
TRELVIK_EXPORT void archive_set_bottleneck_log_level(archive* ar, int level);

// An archive that is only read has those of I/O and of its maps' reads.
enum ar_stats_mask : uint32_t {
  AR_STATS_IO = 1,
  AR_STATS_ALLOCATOR = 2,
  AR_STATS_COMMITS = 4,
  AR_STATS_WAITS = 8,
  AR_STATS_MAPS = 16,
  AR_STATS_SEGMENTS = 32,
};

// Logs the statistics that the mask selects.
TRELVIK_EXPORT void archive_stats_dump(int level, archive* ar, uint32_t mask);
