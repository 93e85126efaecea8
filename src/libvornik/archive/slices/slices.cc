#include "libvornik/archive/slices/slices.h"

#include <algorithm>

#include "libkiv_io/log.h"
#include "libvornik/archive/format/slice_record.h"
#include "libvornik/archive/slices/slice_map.h"
#include "libvornik/archive/state/maps.h"
#include "libvornik/archive/state/settings.h"
#include "libvornik/archive/state/transactions.h"
#include "libvornik/engine/io.h"

namespace {

// Far beyond any storage, and low enough that no sum of sizes overflows.
constexpr uint64_t kMaxSize = uint64_t{1} << 62;

ar_slice from_header(uint32_t id, std::span<const uint8_t, AR_SLICE_DISK_SIZE> bytes) {
  ar_slice slice{.id = id};
  if (id != 0) ar_slice_from_disk(bytes, &slice);
  return slice;
}

void add_down_to_zero(uint64_t& size, int64_t change) {
  size = change >= 0 ? size + change : size - std::min<uint64_t>(size, -change);
}

void add_to_slice(const archive& ar, ar_slice& slice, const ar_size_totals& change) {
  add_down_to_zero(slice.user_size, change.user);
  add_down_to_zero(slice.compr_size, change.compressed);
  if (ar.settings->features & AR_FEATURE_SLICE_DATA_SIZE) {
    add_down_to_zero(slice.data_size, change.data);
  }
}

ar_size_totals operator+(const ar_size_totals& a, const ar_size_totals& b) {
  return {a.user + b.user, a.compressed + b.compressed, a.data + b.data};
}

int report_damage(const archive& ar, const char* what) {
  kiv_log(KIV_LOG_ERROR, "ar#%u: %s", ar.io->id, what);
  return AR_ERR_CORRUPTED;
}

}  // namespace

ar_hdr_slices ar_slices::save() const {
  ar_hdr_slices stored{.next_sid = next_id_,
                       .count = count_,
                       .deleted_count = removed_count_,
                       .reserved = spare_,
                       .cur_sid = current_.id,
                       .last_sid = last_.id,
                       .extent_seq = extent_seq_,
                       .last_segment_id = last_segment_id_,
                       .full_begin_seg_id = full_begin_seg_id_,
                       .full_end_seg_id = full_end_seg_id_,
                       .diff_begin_seg_id = diff_begin_seg_id_};
  ar_slice_to_disk(current_, stored.current);
  ar_slice_to_disk(last_, stored.last);
  return stored;
}

int ar_slices::load(const ar_hdr_slices& stored) {
  const ar_slice current = from_header(stored.cur_sid, stored.current);
  const ar_slice last = from_header(stored.last_sid, stored.last);
  const auto is_sane = [&](const ar_slice& slice) {
    return slice.id < stored.next_sid && (slice.id == 0 || ar_slice_is_sane(slice));
  };
  if (!is_sane(current) || !is_sane(last) || (current.id != 0 && current.id <= last.id) ||
      (stored.count == 0) != (current.id == 0 && last.id == 0) ||
      std::max(stored.last_segment_id, stored.extent_seq) > kMaxSize) {
    return report_damage(ar_, "the header's slices contradict each other");
  }
  current_ = current;
  stored_current_ = {};
  last_ = last;
  next_id_ = stored.next_sid;
  count_ = stored.count;
  removed_count_ = stored.deleted_count;
  spare_ = stored.reserved;
  extent_seq_ = stored.extent_seq;
  last_segment_id_ = stored.last_segment_id;
  full_begin_seg_id_ = stored.full_begin_seg_id;
  full_end_seg_id_ = stored.full_end_seg_id;
  diff_begin_seg_id_ = stored.diff_begin_seg_id;
  return 0;
}

ar_hdr_sizes ar_slices::save_sizes() const {
  return {.data = static_cast<uint64_t>(sizes_.data),
          .compr = static_cast<uint64_t>(sizes_.compressed),
          .user = static_cast<uint64_t>(sizes_.user)};
}

int ar_slices::load_sizes(const ar_hdr_sizes& stored) {
  if (std::max({stored.user, stored.compr, stored.data}) >= kMaxSize) {
    return report_damage(ar_, "the archive's sizes are out of range");
  }
  sizes_ = {.user = static_cast<int64_t>(stored.user),
            .compressed = static_cast<int64_t>(stored.compr),
            .data = static_cast<int64_t>(stored.data)};
  return 0;
}

void ar_slices::grow(const ar_size_totals& more) {
  sizes_ = sizes_ + more;
  if (current_.id != 0) add_to_slice(ar_, current_, more);
}

bool ar_slices::may_deduplicate_with(uint64_t segment_id) const {
  return segment_id >= full_begin_seg_id_ &&
         (segment_id <= full_end_seg_id_ || segment_id >= diff_begin_seg_id_);
}

void ar_slices::start_full_chain() {
  full_begin_seg_id_ = last_segment_id_ + 1;
  full_end_seg_id_ = 0;
  diff_begin_seg_id_ = 0;
}

void ar_slices::start_differential_chain(const ar_slice& base) {
  full_end_seg_id_ = base.last_segment_id;
  diff_begin_seg_id_ = last_segment_id_ + 1;
}

int ar_slices::open(ar_slice slice) {
  slice.id = next_id_++;
  if (slice.base_id == 0) slice.base_id = slice.id;
  slice.unfinished = true;
  slice.last_segment_id = last_segment_id_;
  if (const int result = store(slice); result < 0) return result;
  current_ = stored_current_ = slice;
  ++count_;
  extent_seq_ = 0;
  return 0;
}

int ar_slices::finish(uint64_t time_ms) {
  ar_slice finished = current_;
  finished.unfinished = false;
  finished.ftime = time_ms;
  finished.last_segment_id = last_segment_id_;
  if (const int result = store(finished); result < 0) return result;
  last_ = finished;
  current_ = stored_current_ = {};
  return 0;
}

int ar_slices::store(const ar_slice& slice) { return ar_slice_map_add(ar_.maps->slices, slice); }

int ar_slices::erase(uint32_t slice_id) { return ar_slice_map_del(ar_.maps->slices, slice_id); }

int ar_slices::recount() {
  uint32_t live = 0;
  uint32_t removed = 0;
  bool still_open = false;
  ar_slice last;
  const int result = ar_slice_map_walk(ar_.maps->slices, [&](const ar_slice& slice) {
    ++(slice.deleted ? removed : live);
    if (slice.deleted) return;
    if (slice.id == current_.id) {
      still_open = true;
    } else {
      last = slice;
    }
  });
  if (result < 0) return result;
  count_ = live;
  removed_count_ = removed;
  last_ = last;
  if (!still_open) current_ = stored_current_ = {};
  return 0;
}

int ar_slice_update_stats(archive* ar, ar_slice* slice, const ar_size_totals& change) {
  const ar_size_totals sizes = ar->slices->sizes_ + change;
  if (std::min({sizes.user, sizes.compressed, sizes.data}) < 0) {
    return report_damage(*ar, "more was removed than the archive's sizes had counted");
  }
  ar->slices->sizes_ = sizes;
  if (slice != nullptr && slice->id != 0) add_to_slice(*ar, *slice, change);
  return 0;
}

int ar_slice_update_last_segment(archive* ar) {
  ar_slices& slices = *ar->slices;
  if (slices.current_.id == 0) return 0;
  slices.current_.last_segment_id = slices.last_segment_id_;
  if (slices.current_ == slices.stored_current_) return 0;
  slices.stored_current_ = slices.current_;
  return slices.store(slices.stored_current_);
}

int ar_slice_compat_sum_sizes(archive* ar) {
  ar_hdr_sizes sizes{.data = ar->slices->save_sizes().data};
  const int result = ar_slice_map_walk(ar->maps->slices, [&](const ar_slice& slice) {
    sizes.user = std::min(sizes.user + std::min(slice.user_size, kMaxSize), kMaxSize);
    sizes.compr = std::min(sizes.compr + std::min(slice.compr_size, kMaxSize), kMaxSize);
  });
  return result < 0 ? result : ar->slices->load_sizes(sizes);
}

int ar_slice_compat_set_last_segment(archive* ar) {
  KIV_ASSERT(ar_in_transaction(ar));
  ar_slices& slices = *ar->slices;
  if (slices.last_.id != 0) {
    slices.last_.last_segment_id = slices.last_segment_id_;
    if (const int result = slices.store(slices.last_); result < 0) return result;
  }
  return ar_slice_update_last_segment(ar);
}
