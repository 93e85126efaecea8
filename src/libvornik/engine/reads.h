// Reading pages through the cache. What is asked for before the reader next waits is sorted and
// merged into few requests, which run side by side; sequential readers are read ahead of.
#pragma once

#include <cstdint>

#include "libvornik/engine/io.h"

// A read flag, beside a class below it: the reader expects to want no neighbour of the page. It is
// read ahead of only once such readers have asked for 32 KiB in a row.
inline constexpr uint8_t AR_READ_SCATTERED = 0x80;
// The same for the pages of a segment. Since those always follow each other, it takes 320 KiB: more
// than most segments have. One of random data has up to 512 KiB.
inline constexpr uint8_t AR_READ_SEGMENT = 0xC0;

// The page at `offset`: cached, or with its read queued. Never none, since a failure is a page
// that carries an error, and never waits. `ar_page_io_wait` and `ar_page_parse_header` come next.
// `flags` end up in the page's `io_class`.
ar_page_ref ar_page_read_async(ar_io* io, uint64_t offset, uint8_t flags);
inline ar_page_ref ar_page_read_queue_async(ar_io_read_queue* queue, uint64_t offset,
                                            uint8_t flags) {
  return ar_page_read_async(queue->io, offset, flags);
}

// The same, and waits. After a failure `page` is none. The header may not be verified yet.
int ar_page_read(ar_io* io, uint64_t offset, uint8_t flags, ar_page_ref* page);

// Gives the error of a page whose read has ended; else verifies it, unless that was done before,
// and sets its `type`. Damage becomes the page's error, unless the engine ignores such errors.
int ar_page_parse_header(ar_page* page, ar_io* io);

// Bytes a second; 0 for no limit.
void ar_io_set_read_rate_limit(ar_io* io, uint32_t rate);

// Holds reads back until `bytes` (not 0) are queued, for requests that are longer. It has to be 1
// again before the engine ends.
void ar_io_read_queue_set_threshold(ar_io_read_queue* queue, uint64_t bytes);
// Joins a coroutine (or none) that queues reads, and gives its result. Lest it waits for ever for
// reads that are held back, the threshold is lifted after a second.
int ar_io_read_queue_join(ar_io_read_queue* queue, const kiv_co_ref& feeder);
// Waits until nothing is queued or in flight.
void ar_io_read_queue_fini(ar_io_read_queue* queue);

void ar_io_ra_dump(int level, const ar_io* io);
