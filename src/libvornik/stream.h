// Streams: the bytes of an item. item.h says where these functions run and what they refuse.
//
// A range whose end lies beyond 2^64 - 1 is AR_ERR_OUT_OF_RANGE.
#pragma once

#include <cstdint>
#include <memory>
#include <span>

#include "libvornik/item.h"
#include "platform/export.h"

// A handle on one stream. It keeps its item open.
struct ar_stream;

// Makes the stream if the item has none with this id. The item loses its notarisation, and is
// incomplete. The handle can read too.
TRELVIK_EXPORT int archive_item_get_write_stream(ar_item* item, uint8_t stream_id,
                                                 ar_stream** stream);
// AR_ERR_NOT_FOUND if the item has no such stream. Changes through this handle are
// AR_ERR_INVALID_PARAMS.
TRELVIK_EXPORT int archive_item_get_read_stream(ar_item* item, uint8_t stream_id,
                                                ar_stream** stream);
// Frees the handle in any case, and gives the archive's write error. It does not wait for others:
// no call on this handle may be under way, and every join of its reads must have ended.
TRELVIK_EXPORT int archive_stream_close(ar_stream* stream);

// These never wait.
TRELVIK_EXPORT ar_item* archive_stream_get_item(const ar_stream* stream);
// `data_id` and `size` are those of this stream.
TRELVIK_EXPORT const ar_item_info* archive_stream_get_info(const ar_stream* stream);
TRELVIK_EXPORT uint64_t archive_stream_get_size(const ar_stream* stream);
TRELVIK_EXPORT archive* archive_stream_get_ar(const ar_stream* stream);
TRELVIK_EXPORT kiv_process* archive_stream_get_proc(const ar_stream* stream);
// The bytes that the stream has not handed to the archive's writer yet.
TRELVIK_EXPORT uint32_t archive_stream_get_write_queue_size(const ar_stream* stream);

// Writing. It goes on in the background, so a failure may show only in a later call, at the latest
// in the commit.

// Writes anywhere; what is skipped becomes a hole. Waits while the archive has too much queued.
// `cache_level`, 0 to 3, tells the page cache how much the bytes are worth when they are read.
TRELVIK_EXPORT int archive_stream_write(ar_stream* stream, uint64_t offset, const void* buffer,
                                        uint32_t length, uint8_t cache_level);
// The same without a copy: `owner`, unless null, is held for as long as the bytes are needed, and
// they must not change meanwhile.
TRELVIK_EXPORT int archive_stream_write_shbuf(ar_stream* stream, uint64_t offset,
                                              const void* buffer, uint32_t length,
                                              std::shared_ptr<const void> owner,
                                              uint8_t cache_level);
// Hands all buffered bytes to the archive's writer, without waiting for it.
TRELVIK_EXPORT int archive_stream_flush(ar_stream* stream);
// Growing adds a hole.
TRELVIK_EXPORT int archive_stream_truncate(ar_stream* stream, uint64_t size);
// Never changes the size.
TRELVIK_EXPORT int archive_stream_punch_hole(ar_stream* stream, uint64_t offset, uint64_t length);

// Reading. It sees buffered writes too. The segments of one call are read and decoded side by
// side, so calls of several MiB are the fastest.

// 0 with the bytes up to the end of the stream or the next hole; or AR_ERR_HOLE, and `done` tells
// how much of the range is a hole from `offset` on.
TRELVIK_EXPORT int archive_stream_read(ar_stream* stream, uint64_t offset, void* buffer,
                                       uint32_t length, uint32_t* done);
// Reads holes as zeros and gives the count, so `length` is below 2^31.
TRELVIK_EXPORT int archive_stream_read_simple(ar_stream* stream, uint64_t offset, void* buffer,
                                              uint32_t length);
// The same through a handle of its own.
TRELVIK_EXPORT int archive_item_read_simple(ar_item* item, uint8_t stream_id, uint64_t offset,
                                            void* buffer, uint32_t length);

// A read under way. Join or destroy it before you close its stream; destroying it, in a coroutine,
// waits until nothing writes to the buffer any more.
struct ar_read_join {
  struct jobs;
  std::shared_ptr<jobs> running;
};

// Starts a read, as `archive_stream_read` or, with `holes_as_zeros`, through the holes. After 0 the
// buffer holds `done` bytes as soon as the join has given 0.
TRELVIK_EXPORT int ar_stream_read_async(ar_stream* stream, uint64_t offset, void* buffer,
                                        uint32_t length, bool holes_as_zeros, ar_read_join* join,
                                        uint32_t* done);
// 0 or the first failure when the read has ended; 1 if it has not and `wait` is false.
// AR_ERR_CHANGED if a truncation or deletion has taken the bytes away meanwhile.
TRELVIK_EXPORT int ar_stream_read_join(ar_read_join* join, bool wait);

struct ar_change_range {
  uint64_t offset = 0;
  uint32_t length = 0;

  bool operator==(const ar_change_range&) const = default;
};

// Lists, in order, where two versions of a stream in one archive do not share their stored bytes;
// without `old_stream`, where there is data. Gives the number of ranges; if that is all there is
// room for, more may follow the last. Sizes are not looked at, nor bytes that are still buffered.
TRELVIK_EXPORT int archive_stream_get_changes(ar_stream* stream, ar_stream* old_stream,
                                              uint64_t offset, uint64_t length,
                                              std::span<ar_change_range> changes);
