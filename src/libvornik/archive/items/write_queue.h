// A stream's bytes on their way into segments: queued, cut into chunks that get an extent each, and
// handed to the writer. The caller holds a transaction and the item's link lock, or keeps
// transactions out. Ranges do not wrap.
#pragma once

#include <cstdint>
#include <memory>
#include <span>

struct ar_item;

// Without an `owner`, what stays queued is copied.
int ar_item_write(ar_item* item, uint64_t offset, std::span<const uint8_t> bytes,
                  const std::shared_ptr<const void>& owner, uint8_t cache_level);

// Cuts the chunks that the chunker gives; with `final`, all. A failure drops the queue and becomes
// the write error. The segments stay with the record until they make a long run.
int ar_item_flush_queue(ar_item* item, bool final);
// Hands the record's segments to the writer.
void ar_item_flush_seg_queue(ar_item* item);

int archive_item_truncate_locked(ar_item* item, uint64_t size);
// Covers the data in [start, end) with holes.
int ar_item_punch(ar_item* item, uint64_t start, uint64_t end);
