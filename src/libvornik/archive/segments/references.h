// Stored segments and the extents that name them. A segment's reference count is the number of
// those extents, and changes only under its segment lock. Whatever changes a map runs inside the
// caller's transaction.
#pragma once

#include <cstdint>

struct archive;
struct segment_info;

// 0 and the entry of a segment that must be there. If it is not, that is logged and gives AR_ERR_IO
// after a write error, which drops segments, and else AR_ERR_INTERNAL.
int ar_segment_get_info(archive* ar, uint64_t segment_id, segment_info* info);

// Drops one reference and gives the entry as it is then; with the last, the segment is deleted. The
// sizes are the caller's to count.
int archive_item_unref_segment(archive* ar, uint64_t segment_id, segment_info* info);

// Takes a segment out of the segment map and the deduplication map, and frees its pages.
int ar_segment_delete(archive* ar, uint64_t segment_id, const segment_info& info);

// For a data id whose extents were copied from another: adds a reference for each data extent, and
// counts its user and compressed bytes.
int ar_reference_segments(archive* ar, uint64_t data_id);
