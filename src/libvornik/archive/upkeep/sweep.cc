#include "libvornik/archive/upkeep/sweep.h"

#include <algorithm>
#include <deque>
#include <set>
#include <tuple>
#include <vector>

#include "libvornik/archive/items/extents.h"
#include "libvornik/archive/items/logging.h"
#include "libvornik/archive/items/versions.h"
#include "libvornik/archive/state/maps.h"
#include "libvornik/archive/upkeep/name_walk.h"
#include "libvornik/maps/link_map.h"
#include "libvornik/maps/name_map.h"
#include "libvornik/maps/notary_map.h"

namespace {

// A version of each slice that has a data id, the newest first.
struct data_id_versions {
  std::vector<const ar_item_info*> all;
  std::deque<ar_item_info> looked_up;  // Those that the walk does not hold.
};

int look_up_version(archive* ar, const ar_link_key& link, ar_item_info* version) {
  const int found = ar_item_query_range(ar, link.name, link.slice_id, link.slice_id, version);
  if (found < 0 || (found > 0 && version->data_id == link.data_id)) return std::min(found, 0);
  ar_item_log(KIV_LOG_ERROR, ar, "link of item %" PRIu64 " in slice %u has no entry: \"%.*s\"",
              link.data_id, link.slice_id, AR_NAME(link.name));
  return AR_ERR_CORRUPTED;
}

// `held` are all entries of one of its names. In some slices it may have others only.
int find_versions(archive* ar, uint64_t data_id, ar_name_entries held, data_id_versions* versions) {
  lsm_iter links(*ar->maps->links);
  int found = lsm_nlink_map_lookup(&links, data_id, 0, AR_LATEST_SLICE);
  while (found > 0) {
    const ar_link_key link = lsm_key2link_key(links.key);
    while (!held.empty() && held.front().slice_id > link.slice_id) held = held.subspan(1);
    // All names that a slice has for the data id carry the same value.
    const auto version = std::ranges::find_if(held, [&](const ar_item_info& entry) {
      return entry.slice_id < link.slice_id || (!entry.deleted && entry.data_id == data_id);
    });
    if (version != held.end() && version->slice_id == link.slice_id) {
      versions->all.push_back(&*version);
    } else {
      versions->all.push_back(&versions->looked_up.emplace_back());
      const int result = look_up_version(ar, link, &versions->looked_up.back());
      if (result < 0) return result;
    }

    found = lsm_lookup_next(links);
    if (found > 0 && lsm_key2link_key(links.key).slice_id == link.slice_id) {
      found = lsm_nlink_map_lookup(&links, data_id, 0, link.slice_id - 1);  // It may have many.
    }
  }
  return found;
}

// 1 if the entry's slice has other names for its data id, else 0. The entry itself is gone.
int has_other_names(archive* ar, const ar_item_info& entry) {
  lsm_iter links(*ar->maps->links);
  const uint32_t slice_id = entry.slice_id;
  // The names go in about this order, so from the start each would pass all that have gone.
  const int after =
      entry.linked ? lsm_nlink_map_lookup(&links, entry.data_id, slice_id, slice_id, entry.name)
                   : 0;
  return after != 0 ? after : lsm_nlink_map_lookup(&links, entry.data_id, slice_id, slice_id);
}

struct stream_version {
  uint32_t slice_id;
  uint64_t size;
};

// The versions that have the stream, the newest first.
std::vector<stream_version> versions_of(const ar_stream_info& stream,
                                        std::span<const ar_item_info* const> versions) {
  std::vector<stream_version> having;
  for (const ar_item_info* version : versions) {
    const auto found = version->streams.find(stream.id);
    if (found == version->streams.end() || found->second.data_id != stream.data_id) continue;
    having.push_back({version->slice_id, found->second.size});
  }
  return having;
}

// Tells what later versions of a stream read beyond the size of one that was shorter. Each byte is
// up to the first that is long enough: what that hides, it hides from all after it. So one walk
// answers for extents that ascend, counted from the size on.
class later_readers {
 public:
  // `later` are those after the shorter one, the newest first.
  later_readers(lsm* data_map, uint64_t data_id, std::span<const stream_version> later,
                uint64_t size)
      : data_map_(data_map), data_id_(data_id), later_(later), from_(size), position_(size) {}

  // 1, 0 or an error.
  int read(const dmap_ext& extent) {
    from_ = std::max(from_, extent.offset);
    while (!shown_.empty() && shown_.begin()->end() <= from_) shown_.erase(shown_.begin());
    while (position_ < extent.end()) {
      if (const int result = pass_piece(); result < 0) return result;
    }
    return shown_.contains(extent);
  }

 private:
  struct by_offset {
    bool operator()(const dmap_ext& a, const dmap_ext& b) const {
      return std::tie(a.offset, a.slice_id, a.seq) < std::tie(b.offset, b.slice_id, b.seq);
    }
  };

  int pass_piece() {
    const bool goes_on = position_ < size_;
    const int found = goes_on ? lsm_dmap_lookup_next(&view_) : start_next_version();
    if (found < 0) return found;
    if (found > 0 && view_.ext.end() > from_) shown_.insert(view_.ext);
    position_ = found > 0 ? std::min(view_.offset + view_.length, size_) : size_;
    return 0;
  }

  int start_next_version() {
    while (!later_.empty() && later_.back().size <= position_)
      later_ = later_.first(later_.size() - 1);
    size_ = later_.empty() ? UINT64_MAX : later_.back().size;
    if (later_.empty()) return 0;
    lsm_dmap_iter_init(data_map_, &view_, data_id_, 0, later_.back().slice_id);
    view_.range_end = size_;
    return lsm_dmap_lookup(&view_, position_);
  }

  lsm* const data_map_;
  const uint64_t data_id_;
  std::span<const stream_version> later_;
  uint64_t from_;      // No question goes back behind this.
  uint64_t position_;  // What lies before it has been passed.
  uint64_t size_ = 0;  // Of the version that the view shows.
  lsm_dmap_iter view_;
  std::set<dmap_ext, by_offset> shown_;
};

// The slices between two neighbouring versions of a stream are seen together or not at all, so
// among them only the newest extent of each byte counts. A later version may be longer than the
// next one: an older name that was linked again.
int release_stream(archive* ar, const ar_stream_info& lost, uint32_t lost_slice_id,
                   std::span<const ar_item_info* const> all_versions, ar_size_totals* totals) {
  const std::vector<stream_version> versions = versions_of(lost, all_versions);
  const auto slice_below = [&](std::size_t i) {
    return i < versions.size() ? versions[i].slice_id : 0;
  };
  std::size_t i = 0;
  uint64_t largest_size = 0;
  for (; slice_below(i) > lost_slice_id; ++i) {
    largest_size = std::max(largest_size, versions[i].size);
  }
  int result = 0;
  if (i == 0) {
    result = archive_item_rm_data(ar, lost.data_id, 0, slice_below(0) + 1, UINT32_MAX, totals);
  } else {
    const auto [next_slice_id, size] = versions[i - 1];
    later_readers later(ar->maps->data, lost.data_id, std::span(versions).first(i - 1), size);
    result = archive_item_rm_invisible_extents(
        ar, lost.data_id, size, slice_below(i) + 1, next_slice_id, totals,
        [&](const dmap_ext& extent) { return later.read(extent); });
  }
  // If the lost version was the longest, it alone has read the ends of those beneath it.
  for (; result == 0 && i < versions.size(); ++i) {
    largest_size = std::max(largest_size, versions[i].size);
    if (largest_size >= lost.size) break;
    result = archive_item_rm_extents_beyond(ar, lost.data_id, largest_size, slice_below(i + 1) + 1,
                                            versions[i].slice_id, totals);
  }
  return result;
}

// `entries` are all of the entry's name.
int remove_entry(archive* ar, const ar_item_info& entry, ar_name_entries entries,
                 ar_size_totals* totals) {
  if (entry.deleted) return lsm_item_name_del(ar->maps->items, entry.name, entry.slice_id);

  int result = archive_item_rm_name(ar, entry.name, entry.slice_id, entry.data_id);
  if (result == 0) result = has_other_names(ar, entry);
  if (result != 0) return std::min(result, 0);

  data_id_versions versions;
  if (result = find_versions(ar, entry.data_id, entries, &versions); result < 0) return result;
  for (const auto& [id, stream] : entry.streams) {
    if (result = release_stream(ar, stream, entry.slice_id, versions.all, totals); result < 0) {
      return result;
    }
  }
  return entry.notary_id != 0 ? lsm_notary_item_del(ar->maps->notary, entry.notary_id) : 0;
}

}  // namespace

int ar_sweep(archive* ar, uint32_t lowest, uint32_t highest, std::span<const uint32_t> kept,
             ar_progress* progress) {
  const lsm& names = *ar->maps->items;
  ar_progress_reset(progress, lsm_get_tree_nr(names) + names.c0.count + names.frozen.count + 1);
  ar_size_totals totals;
  const int result = ar_walk_names(ar, lowest, highest, [&](ar_name_entries entries) {
    const std::vector<bool> needed = ar_needed_entries(entries, kept);
    for (std::size_t i = 0; i < entries.size(); ++i) {
      if (needed[i]) continue;
      const int removed = remove_entry(ar, entries[i], entries, &totals);
      if (removed < 0) return removed;
    }
    ar_progress_advance(progress, entries.size());
    return archive_get_write_error(ar);
  });
  return result < 0 ? result : ar_slice_update_stats(ar, nullptr, totals);
}
