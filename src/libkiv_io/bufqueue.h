// Buffer queues: a stream of bytes (less than 4 GiB) held as a list of segments, so that data moves
// from queue to queue and out to a socket without being copied. Not locked; nothing here waits.
#pragma once

#include <sys/uio.h>

#include <array>
#include <cstddef>
#include <cstdint>
#include <functional>
#include <list>
#include <memory>
#include <span>

#include "platform/export.h"

// To move the content, splice it.
struct bufqueue {
  static constexpr std::uint32_t NO_LIMIT = 0xFFFFFFFF;

  bufqueue() = default;
  bufqueue(const bufqueue&) = delete;
  bufqueue& operator=(const bufqueue&) = delete;

  // Advice to the writer (`bufqueue_no_space`); appending beyond it works.
  std::uint32_t limit = NO_LIMIT;
  // The least room that is allocated for copied data, so that small appends share a segment.
  std::uint32_t chunk_size = 1024;
  // Called after bytes were added. It may only wake somebody, not touch the queue.
  std::function<void()> data_ready;
  // Called after bytes were removed, if the queue is below its limit then. It may only wake
  // somebody, not touch the queue.
  std::function<void()> write_space;

  // The rest is the runtime's.
  struct segment {
    std::shared_ptr<const void> owner;
    std::span<const std::byte> bytes;
    std::span<std::byte> room;  // Unused memory directly behind `bytes`.
  };
  std::list<segment> segments;
  std::uint32_t size = 0;
};

inline std::uint32_t bufqueue_get_size(const bufqueue& queue) { return queue.size; }
inline bool bufqueue_empty(const bufqueue& queue) { return queue.size == 0; }
inline bool bufqueue_no_space(const bufqueue& queue) { return queue.size >= queue.limit; }

// Adding.

// Appends a copy. Large ones go into recycled blocks of 64 KiB, which cost no page faults.
// The memory counts in `kiv_malloc_stats`, a block also while it waits for its next use.
TRELVIK_EXPORT void bufqueue_put_copy(bufqueue& queue, const void* data, std::size_t size);
// Appends formatted text, without a terminating zero.
[[gnu::format(printf, 2, 3)]] TRELVIK_EXPORT void bufqueue_printf(bufqueue& queue,
                                                                  const char* format, ...);
// Appends memory as a segment of its own, and holds `owner` until its last byte has gone.
TRELVIK_EXPORT void bufqueue_put_shared(bufqueue& queue, std::shared_ptr<const void> owner,
                                        const void* data, std::size_t size);

// Moving, without copying.

// Moves everything from `source` behind, or in front of, what `queue` holds.
TRELVIK_EXPORT void bufqueue_splice_tail(bufqueue& queue, bufqueue& source);
TRELVIK_EXPORT void bufqueue_splice_head(bufqueue& queue, bufqueue& source);
// Moves the first `size` bytes of `source` behind what `queue` holds.
TRELVIK_EXPORT std::uint32_t bufqueue_take(bufqueue& queue, bufqueue& source, std::size_t size);

// Removing from the front. Like `bufqueue_take`, these return the count, which is short if the
// queue holds less.

TRELVIK_EXPORT std::uint32_t bufqueue_get_copy(bufqueue& queue, void* buffer, std::size_t size);
TRELVIK_EXPORT std::uint32_t bufqueue_drain(bufqueue& queue, std::size_t size);
inline void bufqueue_clear(bufqueue& queue) { bufqueue_drain(queue, queue.size); }

// Looking. What is seen stays valid until those bytes are removed.

// The contiguous bytes from `offset` to the end of their segment; none at the end of the queue.
TRELVIK_EXPORT std::span<const std::byte> bufqueue_peek(const bufqueue& queue,
                                                        std::size_t offset = 0);

using bufqueue_iovecs = std::array<iovec, 16>;
// Lists up to 16 segments from `offset` on in `storage`, for a vectored write.
TRELVIK_EXPORT std::span<const iovec> bufqueue_peek_segments(const bufqueue& queue,
                                                             std::size_t offset,
                                                             bufqueue_iovecs& storage);

// Copies up to `size` bytes from `offset` on and returns the count.
TRELVIK_EXPORT std::uint32_t bufqueue_copy_range(const bufqueue& queue, std::size_t offset,
                                                 void* buffer, std::size_t size);
// `kiv_crc32` of a range that lies inside the queue.
TRELVIK_EXPORT std::uint32_t bufqueue_crc32(const bufqueue& queue, std::size_t offset,
                                            std::size_t size);
