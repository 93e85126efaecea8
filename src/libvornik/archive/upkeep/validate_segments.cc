// The validation of the data. It collects the segments, reads each once and in the storage's order,
// and only if some are bad goes through the items again to tell whose bytes those were.
#include <algorithm>
#include <array>
#include <cinttypes>
#include <unordered_map>
#include <vector>

#include "libkiv_io/format.h"
#include "libkiv_io/process.h"
#include "libvornik/archive/items/extents.h"
#include "libvornik/archive/items/logging.h"
#include "libvornik/archive/segments/codec.h"
#include "libvornik/archive/segments/reader.h"
#include "libvornik/archive/state/maps.h"
#include "libvornik/archive/upkeep/name_walk.h"
#include "libvornik/archive/upkeep/validation.h"
#include "libvornik/maps/segment_map.h"

namespace {

// Enough to keep the storage and the workers busy.
constexpr std::size_t kReaders = 16;

struct wanted_segment {
  uint64_t id = 0;
  uint32_t length = 0;  // That its extents need.
  segment_info info;
};

// Is told of the data extents that show in a version.
using extent_visitor = std::function<void(const ar_item_info& version, const ar_data_piece& piece)>;

uint32_t length_needed(const dmap_ext& extent, const dmap_ext_info& place) {
  return ar_data_piece{.start = extent.end(), .extent = extent, .place = place}.offset_in_segment();
}

int visit_extents(archive* ar, const ar_item_info& version, const extent_visitor& visit) {
  for (const auto& [id, stream] : version.streams) {
    lsm_dmap_iter view(ar->maps->data, stream.data_id, 0, version.slice_id);
    view.range_end = stream.size;
    int found = lsm_dmap_lookup(&view, 0);
    for (; found > 0 && view.offset < stream.size; found = lsm_dmap_lookup_next(&view)) {
      if (view.info.segment_id == 0) continue;
      visit(version, {view.offset, view.offset + view.length, view.ext, view.info});
    }
    if (found < 0) return found;
  }
  return 0;
}

class segment_check {
 public:
  // Without an id, `slice` stands for all.
  segment_check(ar_validation& validation, const ar_slice& slice)
      : v_(validation), ar_(validation.ar), slice_(slice) {}

  void run();

 private:
  int visit_versions(const extent_visitor& visit) const;
  void want(const dmap_ext& extent, const dmap_ext_info& place);
  int want_all();
  int locate();
  void read_all();
  void read(const wanted_segment& segment);
  void pass(const wanted_segment& segment);
  int name_the_losses();

  ar_validation& v_;
  archive* const ar_;
  const ar_slice slice_;

  std::unordered_map<uint64_t, uint32_t> lengths_;  // By segment id.
  std::vector<wanted_segment> segments_;
  std::unordered_map<uint64_t, uint32_t> good_lengths_;  // Of the bad ones.
  uint64_t passed_ = 0;  // No segment that is still to be read begins below this offset.
};

void segment_check::run() {
  const auto want_piece = [&](const ar_item_info&, const ar_data_piece& piece) {
    want(piece.extent, piece.place);
  };
  v_.check(slice_.id != 0 ? visit_versions(want_piece) : want_all(), "the extents");
  if (!v_.hopeless()) v_.check(locate(), "the segment map");
  read_all();
  if (!good_lengths_.empty() && !v_.hopeless()) v_.check(name_the_losses(), "the items");
}

int segment_check::visit_versions(const extent_visitor& visit) const {
  const bool all = slice_.id == 0;
  const uint32_t highest = all ? AR_LATEST_SLICE : slice_.id;
  return ar_walk_names(ar_, slice_.base_id, highest, [&](ar_name_entries entries) {
    const std::vector<bool> needed = ar_needed_entries(entries, {&highest, 1});
    for (std::size_t i = 0; i < entries.size(); ++i) {
      if (entries[i].deleted || !(all || needed[i])) continue;
      if (const int result = visit_extents(ar_, entries[i], visit); result < 0) return result;
    }
    return 0;
  });
}

void segment_check::want(const dmap_ext& extent, const dmap_ext_info& place) {
  uint32_t& length = lengths_[place.segment_id];
  length = std::max(length, length_needed(extent, place));
}

// One pass over the extents, however many versions show each. It includes the few that none shows,
// which deduplication may yet bring back into use.
int segment_check::want_all() {
  lsm_iter iter(*ar_->maps->data);
  int found = lsm_lookup_ge(iter, {});
  for (; found > 0; found = lsm_lookup_next(iter)) {
    const dmap_ext_info place = lsm_val2dmap_ext_info(iter.value);
    if (place.segment_id != 0) want(lsm_key2dmap_ext(iter.key), place);
  }
  return found;
}

int segment_check::locate() {
  std::vector<std::pair<uint64_t, uint32_t>> by_id(lengths_.begin(), lengths_.end());
  lengths_ = {};
  std::sort(by_id.begin(), by_id.end());
  for (const auto& [id, length] : by_id) {
    segment_info info;
    const int found = lsm_segment_find(ar_->maps->segments, id, &info);
    if (found < 0 && found != AR_ERR_CORRUPTED) return found;
    if (found > 0) {
      segments_.push_back({id, length, info});
    } else {
      v_.finding("segment %" PRIu64 " is not found in the segment map", id);
      good_lengths_[id] = 0;
    }
  }
  return 0;
}

void segment_check::read_all() {
  std::sort(segments_.begin(), segments_.end(),
            [](const auto& a, const auto& b) { return a.info.first_page < b.info.first_page; });
  uint64_t total = 0;
  for (const wanted_segment& segment : segments_) total += segment.info.pages * AR_PAGE_SIZE;
  ar_progress_reset(v_.progress, total);

  // The caller's callback runs in the caller's coroutine, so the readers only read.
  std::array<kiv_co_ref, kReaders> readers;
  for (std::size_t i = 0; i < segments_.size() + kReaders; ++i) {
    kiv_co_ref& reader = readers[i % kReaders];
    if (reader) {
      kiv_co_join(std::exchange(reader, {}));
      pass(segments_[i - kReaders]);
    }
    if (i >= segments_.size() || v_.hopeless()) continue;
    reader = kiv_co_create(kiv_co_ctx(), [this, i] {
      read(segments_[i]);
      return 0;
    });
  }
}

void segment_check::read(const wanted_segment& segment) {
  ar_payload_ref payload;
  ar_content_hash hash{};
  int result = ar_segment_read_raw(ar_, segment.id, segment.info, &payload);
  if (result == 0 && segment.info.has_hash()) {
    result = on_worker(kiv_pool::cpu, [&, uuid = archive_get_uuid(ar_)] {
      return ar_segment_hash(uuid, payload->bytes(), &hash);
    });
  }
  if (result < 0) {
    v_.check(result, kiv_format("segment %" PRIu64, segment.id));
    good_lengths_[segment.id] = 0;
  } else if (hash != segment.info.hash) {
    v_.finding("segment %" PRIu64 " does not match its hash", segment.id);
    good_lengths_[segment.id] = 0;
  } else if (payload->size < segment.length) {
    v_.finding("segment %" PRIu64 " has %u bytes, and its extents need %u", segment.id,
               payload->size, segment.length);
    good_lengths_[segment.id] = payload->size;
  }
}

// What was read ahead between the segments is mostly nodes that merges have long replaced. The
// cache favours nodes, and would fill up with them.
void segment_check::pass(const wanted_segment& segment) {
  const uint64_t start = segment.info.first_page * AR_PAGE_SIZE;
  ar_page_cache_invalidate_stored(ar_->io->file_index, std::exchange(passed_, start), start);
  const uint64_t bytes = segment.info.pages * AR_PAGE_SIZE;
  ar_progress_add_read(v_.progress, bytes);
  ar_progress_advance(v_.progress, bytes);
}

int segment_check::name_the_losses() {
  return visit_versions([&](const ar_item_info& version, const ar_data_piece& piece) {
    const auto bad = good_lengths_.find(piece.place.segment_id);
    if (bad == good_lengths_.end() || length_needed(piece.extent, piece.place) <= bad->second) {
      return;
    }
    v_.finding("item \"%.*s\" of slice %u has lost the bytes [%" PRIu64 "; %" PRIu64
               ") with segment %" PRIu64,
               AR_NAME(version.name), version.slice_id, piece.start, piece.end, bad->first);
  });
}

}  // namespace

int archive_validate_segments(int level, archive* ar, uint32_t slice_id,
                              const ar_validate_options* options) {
  ar_validation validation(level, ar, options);
  ar_slice slice;
  int result = validation.start();
  if (result == 0 && slice_id != 0) result = archive_slice_query(ar, slice_id, &slice);
  if (result < 0) return result;
  segment_check(validation, slice).run();
  return validation.finish();
}
