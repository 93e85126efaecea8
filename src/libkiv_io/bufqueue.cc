#include "libkiv_io/bufqueue.h"

#include <algorithm>
#include <cstring>

#include "libkiv_io/bug.h"
#include "libkiv_io/checksum.h"
#include "libkiv_io/format.h"
#include "libkiv_io/internal/io_vector.h"
#include "libkiv_io/memory.h"
#include "libkiv_io/recycled_memory.h"

namespace {

using Bytes = std::span<const std::byte>;

// The segments that a large copy is put into.
constexpr std::size_t kBlockSize = 64 * 1024;

// Counts bytes that are about to be added.
void grow(bufqueue& queue, std::size_t size) {
  KIV_ASSERT(size <= UINT32_MAX - queue.size);
  queue.size += size;
}

void announce_data(const bufqueue& queue) {
  if (queue.data_ready) queue.data_ready();
}

void announce_space(const bufqueue& queue) {
  if (queue.write_space && !bufqueue_no_space(queue)) queue.write_space();
}

std::shared_ptr<std::byte[]> allocate(std::size_t size) {
  if (size == kBlockSize) return kiv_recycled_alloc(size);
  return {static_cast<std::byte*>(kiv_malloc(size)), kiv_deleter()};
}

// Appends an empty segment with room for all of `wanted` bytes, or for a whole block of them.
void add_room(bufqueue& queue, std::size_t wanted) {
  const std::size_t size = std::min(std::max<std::size_t>(wanted, queue.chunk_size), kBlockSize);
  auto memory = allocate(size);
  std::byte* start = memory.get();
  queue.segments.push_back({std::move(memory), {start, start}, {start, size}});
}

// Moves the first `size` bytes of `source` to the end of `target`, splitting a segment if need be.
void cut_front(std::list<bufqueue::segment>& source, std::size_t size,
               std::list<bufqueue::segment>& target) {
  while (size > 0) {
    bufqueue::segment& first = source.front();
    if (first.bytes.size() > size) {
      target.push_back({first.owner, first.bytes.first(size)});
      first.bytes = first.bytes.subspan(size);
      return;
    }
    size -= first.bytes.size();
    target.splice(target.end(), source, source.begin());
  }
}

void splice_at(bufqueue& queue, std::list<bufqueue::segment>::iterator place, bufqueue& source) {
  KIV_ASSERT(&queue != &source);
  if (bufqueue_empty(source)) return;
  grow(queue, source.size);
  queue.segments.splice(place, source.segments);
  source.size = 0;
  announce_data(queue);
  announce_space(source);
}

// Shows `visit` the contiguous pieces of a range, as far as the queue has it, while that says true.
template <class Visit>
void visit_range(const bufqueue& queue, std::size_t offset, std::size_t size, Visit visit) {
  for (const bufqueue::segment& segment : queue.segments) {
    if (offset >= segment.bytes.size()) {
      offset -= segment.bytes.size();
      continue;
    }
    const Bytes piece =
        segment.bytes.subspan(offset, std::min(size, segment.bytes.size() - offset));
    if (piece.empty() || !visit(piece)) return;
    offset = 0;
    size -= piece.size();
  }
}

}  // namespace

void bufqueue_put_copy(bufqueue& queue, const void* data, std::size_t size) {
  if (size == 0) return;
  grow(queue, size);
  for (Bytes rest(static_cast<const std::byte*>(data), size); !rest.empty();) {
    if (queue.segments.empty() || queue.segments.back().room.empty()) add_room(queue, rest.size());
    bufqueue::segment& last = queue.segments.back();
    const std::size_t count = std::min(rest.size(), last.room.size());
    std::memcpy(last.room.data(), rest.data(), count);
    last.bytes = {last.bytes.data(), last.bytes.size() + count};
    last.room = last.room.subspan(count);
    rest = rest.subspan(count);
  }
  announce_data(queue);
}

void bufqueue_printf(bufqueue& queue, const char* format, ...) {
  const std::string text = KIV_FORMAT_ARGUMENTS(format);
  bufqueue_put_copy(queue, text.data(), text.size());
}

void bufqueue_put_shared(bufqueue& queue, std::shared_ptr<const void> owner, const void* data,
                         std::size_t size) {
  if (size == 0) return;
  grow(queue, size);
  queue.segments.push_back({std::move(owner), {static_cast<const std::byte*>(data), size}});
  announce_data(queue);
}

void bufqueue_splice_tail(bufqueue& queue, bufqueue& source) {
  splice_at(queue, queue.segments.end(), source);
}

void bufqueue_splice_head(bufqueue& queue, bufqueue& source) {
  splice_at(queue, queue.segments.begin(), source);
}

std::uint32_t bufqueue_take(bufqueue& queue, bufqueue& source, std::size_t size) {
  KIV_ASSERT(&queue != &source);
  const std::uint32_t count = std::min<std::size_t>(size, source.size);
  if (count == 0) return 0;
  grow(queue, count);
  cut_front(source.segments, count, queue.segments);
  source.size -= count;
  announce_data(queue);
  announce_space(source);
  return count;
}

std::uint32_t bufqueue_get_copy(bufqueue& queue, void* buffer, std::size_t size) {
  return bufqueue_drain(queue, bufqueue_copy_range(queue, 0, buffer, size));
}

std::uint32_t bufqueue_drain(bufqueue& queue, std::size_t size) {
  const std::uint32_t count = std::min<std::size_t>(size, queue.size);
  if (count == 0) return 0;
  for (std::size_t left = count; left > 0;) {
    Bytes& first = queue.segments.front().bytes;
    const std::size_t step = std::min(left, first.size());
    first = first.subspan(step);
    left -= step;
    if (first.empty()) queue.segments.pop_front();
  }
  queue.size -= count;
  announce_space(queue);
  return count;
}

Bytes bufqueue_peek(const bufqueue& queue, std::size_t offset) {
  Bytes first;
  visit_range(queue, offset, queue.size, [&](Bytes piece) {
    first = piece;
    return false;
  });
  return first;
}

std::span<const iovec> bufqueue_peek_segments(const bufqueue& queue, std::size_t offset,
                                              bufqueue_iovecs& storage) {
  std::size_t count = 0;
  visit_range(queue, offset, queue.size, [&](Bytes piece) {
    storage[count++] = kiv::make_iovec(piece.data(), piece.size());
    return count < storage.size();
  });
  return {storage.data(), count};
}

std::uint32_t bufqueue_copy_range(const bufqueue& queue, std::size_t offset, void* buffer,
                                  std::size_t size) {
  std::uint32_t count = 0;
  visit_range(queue, offset, size, [&](Bytes piece) {
    std::memcpy(static_cast<std::byte*>(buffer) + count, piece.data(), piece.size());
    count += piece.size();
    return true;
  });
  return count;
}

std::uint32_t bufqueue_crc32(const bufqueue& queue, std::size_t offset, std::size_t size) {
  KIV_ASSERT(offset <= queue.size && size <= queue.size - offset);
  std::uint32_t crc = 0;
  visit_range(queue, offset, size, [&](Bytes piece) {
    crc = kiv_crc32up(crc, piece.data(), piece.size());
    return true;
  });
  return crc;
}
