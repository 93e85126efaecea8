#include "libvornik/archive/segments/for_write.h"

#include <algorithm>

#include "libkiv_io/process.h"
#include "libvornik/archive/segments/references.h"
#include "libvornik/archive/slices/slices.h"
#include "libvornik/archive/space/space.h"
#include "libvornik/archive/state/maps.h"
#include "libvornik/archive/state/named_locks.h"
#include "libvornik/archive/state/position.h"
#include "libvornik/archive/state/settings.h"
#include "libvornik/archive/state/statistics.h"
#include "libvornik/maps/data_map.h"
#include "libvornik/maps/dedup_map.h"
#include "libvornik/maps/segment_map.h"

namespace {

int hash(archive* ar, ar_segment_for_write& segment) {
  const ar_timed_scope timed(ar->statistics->compression);
  return on_worker(kiv_pool::cpu, [&, uuid = ar->position->uuid] {
    return ar_segment_hash(uuid, segment.chunk.bytes, &segment.hash.emplace());
  });
}

// The worker fills the pages too, so it gets as many as it could need.
int pack(archive* ar, ar_segment_for_write& segment) {
  const ar_segment_header header{.cache_level = segment.chunk.cache_level,
                                 .key_id = ar->keys->current_id(),
                                 .segment_id = segment.id};
  ar_key_ref key;
  if (header.key_id != 0) {
    if (const int result = archive_encr_get_key(ar, header.key_id, &key); result < 0) return result;
  }
  const uint32_t most =
      AR_SEGMENT_HEADER_SIZE + segment.chunk.bytes.size() + (key ? key->overhead() : 0);
  int result = pagevec_alloc_pages(&segment.pages, get_nr_pages_for_data(most));
  if (result < 0) return result;

  const ar_timed_scope timed(ar->statistics->compression);
  result = on_worker(kiv_pool::cpu, [&, level = ar->settings->compr_lvl] {
    std::span<const uint8_t> bytes;
    const int packed = ar_segment_pack(header, segment.chunk.bytes, level, key.get(), &bytes);
    if (packed < 0) return packed;
    return static_cast<int>(
        pagevec_copy_from_buf(&segment.pages, AR_PAGE_DATA, bytes.data(), bytes.size()));
  });
  return result < 0 ? result : pagevec_resize(&segment.pages, result);
}

// Calls `try_segment` with the id of each segment that may hold this content, until it gives
// something other than 0.
template <class Try>
int for_each_candidate(archive* ar, const ar_content_hash& hash, Try try_segment) {
  dedup_map_iter candidates(ar->maps->dedup);
  int found = dedup_map_lookup_ge(&candidates, hash);
  for (; found > 0; found = dedup_map_lookup_next(&candidates)) {
    // The map knows only the low half of an id, which is all of it in the first 2^32 segments.
    uint64_t id = candidates.locality;
    for (int next = 1; next != 0;) {
      if (ar->slices->may_deduplicate_with(id)) {
        if (const int result = try_segment(id); result != 0) return result;
      }
      const bool may_be_last = ar->slices->last_segment_id() <= UINT32_MAX;
      next = may_be_last ? 0 : lsm_segment_find_next(ar->maps->segments, &id);
      if (next < 0) return next;
    }
  }
  return found;
}

// 1 and the entry if the segment is still there, has this content and can be named once more.
int find_twin(archive* ar, uint64_t id, const ar_content_hash& hash, segment_info* info) {
  const int found = lsm_segment_find(ar->maps->segments, id, info);
  if (found <= 0) return found;
  return info->hash == hash && info->refs < SEGMENT_MAX_REFS ? 1 : 0;
}

// Only a hint: by the writer's turn the twin may have gone, or one may have come.
int seems_stored(archive* ar, const ar_content_hash& hash) {
  return for_each_candidate(ar, hash, [&](uint64_t id) {
    segment_info info;
    return find_twin(ar, id, hash, &info);
  });
}

int prepare(archive* ar, ar_segment_for_write& segment, kiv_co_sem& permits) {
  if (segment.is_own() && ar->settings->dedup) {
    int result = hash(ar, segment);
    if (result == 0) result = seems_stored(ar, *segment.hash);
    if (result != 0) return std::min(result, 0);
  }
  kiv_co_sem_get(permits);
  int result = archive_get_write_error(ar);
  if (result == 0) result = pack(ar, segment);
  kiv_co_sem_put(permits);
  return result;
}

// The reference comes first, so that no extent ever names a segment that could go.
int join_twin(archive* ar, const ar_segment_for_write& segment, uint64_t twin_id) {
  ar_lock lock(ar->locks->segments, twin_id);
  segment_info info;
  int result = find_twin(ar, twin_id, *segment.hash, &info);
  if (result <= 0) return result;
  ++info.refs;
  if (result = lsm_segment_add(ar->maps->segments, twin_id, info); result < 0) return result;
  ar_unlock(lock);

  ar->slices->grow({.compressed = int64_t{info.pages} * AR_PAGE_SIZE});
  const ar_own_chunk& chunk = segment.chunk;
  const dmap_ext extent{.data_id = chunk.data_id,
                        .offset = chunk.offset,
                        .length = static_cast<uint32_t>(chunk.bytes.size()),
                        .slice_id = segment.slice_id,
                        .seq = chunk.seq};
  result = lsm_dmap_add(ar->maps->data, extent, {.segment_id = twin_id, .position = DMAP_WHOLE});
  return result < 0 ? result : 1;
}

int write_and_enter(archive* ar, ar_segment_for_write& segment) {
  const uint8_t cache_level = segment.chunk.cache_level;
  int result = ar_space_alloc_and_write(ar, segment.pages, false, cache_level);
  if (result < 0) return result;
  const segment_info info{.first_page = segment.pages[0]->offset / AR_PAGE_SIZE,
                          .refs = segment.extents,
                          .pages = segment.pages.size(),
                          .hash = segment.hash.value_or(ar_content_hash{}),
                          .cache_level = cache_level};
  if (result = lsm_segment_add(ar->maps->segments, segment.id, info); result < 0) return result;
  const int64_t size = int64_t{info.pages} * AR_PAGE_SIZE;
  ar->slices->grow({.compressed = size, .data = size});
  return segment.hash ? dedup_map_add(ar->maps->dedup, info.hash, segment.id) : 0;
}

}  // namespace

void ar_segment_compress_async(archive* ar, ar_segment_for_write& segment, kiv_co_sem& permits) {
  segment.preparing = kiv_co_create(
      ar->io->context.get(), [ar, &segment, &permits] { return prepare(ar, segment, permits); });
}

int ar_segment_store(archive* ar, ar_segment_for_write& segment) {
  if (segment.hash) {
    const int result = for_each_candidate(ar, *segment.hash,
                                          [&](uint64_t id) { return join_twin(ar, segment, id); });
    if (result != 0) return result;
  }
  if (segment.pages.empty()) {
    if (const int result = pack(ar, segment); result < 0) return result;
  }
  return write_and_enter(ar, segment);
}
