// Segments on their way to the storage.
//
// A chunk of a stream becomes a segment of its own, or joins the shared segment in the slot of its
// stream id. Workers hash, compress and encrypt the segments side by side; one writer coroutine
// takes those that were handed on, in order, and stores each or finds it stored already. A failure
// becomes the archive's write error.
//
// The writer never takes the transaction lock, a record's mutex or a data-map lock, so their
// holders may wait for it. It may point an own segment's extent at a stored twin: nobody ends the
// slice or removes the extent while the segment is in memory. Whoever removes one calls
// `wait_until_written` and reads the extent again.
#pragma once

#include <array>
#include <cstdint>
#include <deque>
#include <functional>
#include <memory>
#include <span>
#include <unordered_map>

#include "libkiv_io/locks.h"
#include "libkiv_io/waits.h"

struct archive;
struct ar_segment_for_write;

inline constexpr uint32_t AR_SHARED_SEGMENT_SIZE = 256 << 10;

// A chunk that gets a segment of its own, and the key of its extent in the open slice.
struct ar_own_chunk {
  std::shared_ptr<const void> owner;  // Keeps the bytes as they are, until the segment is written.
  std::span<const uint8_t> bytes;     // 1 byte to 512 KiB.
  uint64_t data_id = 0;
  uint64_t offset = 0;
  uint64_t seq = 0;
  uint8_t cache_level = 0;
};

struct ar_shared_place {
  uint64_t segment_id = 0;
  uint16_t position = 0;  // In units of 16 bytes.
};

// Counted since the archive was allocated.
struct ar_segment_stats {
  uint64_t own = 0;  // Stored, as are the shared ones.
  uint64_t shared = 0;
  uint64_t deduplicated = 0;
  uint64_t plain_bytes = 0;  // Of those that were stored.
  uint64_t stored_bytes = 0;
  uint64_t deduplicated_bytes = 0;
};

// The member `segments` of an archive. Only the functions that say so wait.
class ar_segments {
 public:
  explicit ar_segments(archive& ar);
  ~ar_segments();

  // Starts the work on a new segment and gives its id. The caller adds the extent, counts its user
  // bytes, and hands the segment on, also after a failure: then it is dropped.
  uint64_t add_own(ar_own_chunk chunk);
  // Appends own segments to the writer's list, and their bytes to the segment write queue. Skips
  // those that it has had already.
  void hand_on(std::span<const uint64_t> segment_ids);

  // Copies a chunk of less than 64 KiB into its slot's segment, which counts one more extent; the
  // caller adds that, and counts its user bytes. A segment that has no room for it, or another
  // cache level, is handed on first.
  ar_shared_place add_shared(uint8_t stream_id, uint8_t cache_level,
                             std::span<const uint8_t> bytes);
  // Hands on the segment of one slot, and those of all.
  void archive_process_delayed(uint8_t stream_id);
  void hand_on_all_shared();

  // 1 if it has copied from a segment in memory, 0 if the segment is not there, AR_ERR_CORRUPTED
  // for a range that passes its end.
  int ar_segment_for_write_read(uint64_t segment_id, uint32_t offset,
                                std::span<uint8_t> destination) const;

  // Hands the segment on if nobody has, and waits until it has left the memory.
  void wait_until_written(uint64_t segment_id);
  // Hands on all slots and waits for the writer to run out of work.
  void drain();
  // For the close, whatever came before: waits until no segment is in memory.
  void fini();

  const ar_segment_stats& stats() const { return stats_; }

  // Called after deduplication has pointed an extent of this data id at another segment. It must
  // not wait.
  std::function<void(uint64_t data_id)> on_redirect;

 private:
  ar_segment_for_write& ar_segment_for_write_alloc();
  ar_segment_for_write* ar_segment_for_write_find(uint64_t segment_id) const;
  ar_segment_for_write& ar_get_delayed_seg(uint8_t stream_id, uint8_t cache_level, uint32_t size);
  void ar_segment_for_write_free(ar_segment_for_write& segment);
  void hand_on(ar_segment_for_write& segment);
  void ar_write_segments();
  void write_next();
  int store(ar_segment_for_write& segment);

  archive& ar_;
  std::unordered_map<uint64_t, std::unique_ptr<ar_segment_for_write>> in_memory_;
  std::array<ar_segment_for_write*, 256> slots_{};
  std::deque<ar_segment_for_write*> write_list_;
  kiv_co_ref writer_;
  kiv_co_waitqueue written_;
  kiv_co_sem packing_;  // Bounds the pages that are set aside for segments not yet compressed.
  ar_segment_stats stats_;
};

// The room that a segment needs besides its payload, if that does not shrink.
uint32_t get_segment_header_size(archive* ar);

void ar_segments_stat_dump(int level, archive* ar, const ar_segment_stats& stats);
