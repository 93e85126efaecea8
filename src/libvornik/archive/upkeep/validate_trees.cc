// The validation of the maps. Each is walked once for its own sake and once for what it says of the
// others. A comparison is left out if a map that it needs could not be read to its end: it would
// only repeat that finding many times.
#include <algorithm>
#include <cinttypes>
#include <deque>
#include <set>
#include <tuple>
#include <vector>

#include "libkiv_io/format.h"
#include "libvornik/archive/items/logging.h"
#include "libvornik/archive/items/versions.h"
#include "libvornik/archive/session/search.h"
#include "libvornik/archive/slices/slice_map.h"
#include "libvornik/archive/slices/slices.h"
#include "libvornik/archive/space/space.h"
#include "libvornik/archive/state/maps.h"
#include "libvornik/archive/state/position.h"
#include "libvornik/archive/state/settings.h"
#include "libvornik/archive/upkeep/name_walk.h"
#include "libvornik/archive/upkeep/validation.h"
#include "libvornik/item_list.h"
#include "libvornik/maps/data_map.h"
#include "libvornik/maps/dedup_map.h"
#include "libvornik/maps/link_map.h"
#include "libvornik/maps/notary_map.h"
#include "libvornik/maps/segment_map.h"
#include "libvornik/maps/unused_iterator.h"
#include "libvornik/trees/validate.h"

namespace {

// A stream of a version.
struct stream_owner {
  uint64_t data_id = 0;
  uint32_t slice_id = 0;
  uint64_t main_data_id = 0;
};

struct segment_tally {
  uint64_t id = 0;
  uint32_t refs = 0;
  uint32_t pages = 0;
  uint64_t extents = 0;
  uint64_t data_id = 0;  // Of one of them.
  bool shared = false;
};

struct page_claim {
  ar_page_range pages;
  const char* owner = nullptr;
  uint64_t segment_id = 0;
};

// Equal if two walks, each in its own order, have met the same keys.
struct key_set {
  uint64_t count = 0;
  uint64_t sum = 0;

  void add(uint64_t digest) {
    ++count;
    sum += digest;
  }
  bool operator==(const key_set&) const = default;
};

class tree_check {
 public:
  explicit tree_check(ar_validation& validation) : v_(validation), ar_(validation.ar) {}

  void run();

 private:
  bool step(const std::string& what, const std::function<int()>& walk);
  void compare(const char* what, uint64_t stated, uint64_t counted);

  int check_tree(lsm& tree);
  int check_header();
  int check_slices();
  int check_names();
  int check_version(const ar_item_info& version);
  int check_links();
  int check_segments();
  int check_dedup_keys();
  int check_extents();
  void count_extent(const dmap_ext& extent, const dmap_ext_info& place);
  void check_references();
  int claim_unused();
  void claim_headers();
  void check_claims();

  void claim_bytes(const char* owner, uint64_t start, uint64_t end);
  void add_owner(const stream_owner& owner);
  const stream_owner* newest_owner(uint64_t data_id) const;
  segment_tally* find_segment(uint64_t id);
  std::string describe_item(uint64_t data_id) const;
  std::string describe(const page_claim& claim);

  ar_validation& v_;
  archive* const ar_;

  std::set<uint32_t> slice_ids_;
  std::deque<stream_owner> streams_;  // There may be millions, and a vector doubles as it grows.
  std::vector<segment_tally> segments_;
  std::vector<page_claim> claims_;
  uint64_t linked_names_ = 0;  // Those whose hard-link entry was found.
  key_set dedup_keys_;         // Those that the segments should have.
  ar_size_totals sizes_;
  bool has_slices_ = false;  // The map was read to its end.
  bool has_names_ = false;
};

void tree_check::run() {
  constexpr uint64_t kOtherSteps = 9;
  const auto maps = ar_->maps->all();
  ar_progress_reset(v_.progress, maps.size() + kOtherSteps);
  bool has_claims = true;
  for (lsm* map : maps) has_claims &= step(map->name, [&] { return check_tree(*map); });
  step("the header", [&] { return check_header(); });

  has_slices_ = step("the slices", [&] { return check_slices(); });
  has_names_ = step("the names", [&] { return check_names(); });
  std::ranges::sort(streams_, {}, [](const stream_owner& stream) {
    return std::tuple(stream.data_id, stream.slice_id, stream.main_data_id);
  });
  if (has_names_) step("the hard links", [&] { return check_links(); });

  if (!step("the segments", [&] { return check_segments(); })) return;
  step("the deduplication keys", [&] { return check_dedup_keys(); });
  if (step("the extents", [&] { return check_extents(); })) check_references();
  if (step("the unused space", [&] { return claim_unused(); }) && has_claims) check_claims();
}

bool tree_check::step(const std::string& what, const std::function<int()>& walk) {
  if (v_.hopeless()) return false;
  const uint64_t read_before = archive_get_bytes_read(ar_);
  const bool whole = v_.check(walk(), what);
  ar_progress_add_read(v_.progress, archive_get_bytes_read(ar_) - read_before);
  ar_progress_advance(v_.progress, 1);
  return whole;
}

void tree_check::compare(const char* what, uint64_t stated, uint64_t counted) {
  if (stated == counted) return;
  v_.finding("%s is %" PRIu64 ", but the maps give %" PRIu64, what, stated, counted);
}

int tree_check::check_tree(lsm& tree) {
  lsm_nodes nodes;
  const int result = lsm_validate(tree, nodes);
  for (const lsm_page_run& run : nodes) {
    claims_.push_back({{run.page, run.page + run.count}, tree.name.c_str()});
  }
  return result;
}

// The next open needs these pages, though this one has them in memory.
int tree_check::check_header() {
  const ar_ci& committed = ar_->position->committed;
  const bool may_be_replaced = ar_io_is_object_storage(ar_->io.get()) && ar_is_readonly(ar_);
  if (committed.hdr_offs == AR_NO_OFFSET || may_be_replaced) return 0;
  pagevec header(ar_->io.get());
  pagevec commit_page(ar_->io.get());
  int result =
      pagevec_read(&header, committed.hdr_offs, ar_hdr_len(committed.hdr_length), AR_SPACE_META);
  if (result == 0) result = pagevec_read(&commit_page, committed.commit_offs, 1, AR_SPACE_META);
  // A power cut may have left only the copy of the commit page.
  const bool has_copy = !ar_io_is_object_storage(ar_->io.get());
  return result == AR_ERR_CORRUPTED && has_copy ? ar_reread_header(ar_) : result;
}

int tree_check::check_slices() {
  uint32_t live = 0;
  uint32_t newest = 0;
  const int result = ar_slice_map_walk(ar_->maps->slices, [&](const ar_slice& slice) {
    slice_ids_.insert(slice.id);
    if (slice.deleted) return;
    ++live;
    newest = slice.id;
  });
  if (result < 0) return result;
  compare("the slice count", ar_->slices->count(), live);
  compare("the newest slice", ar_slice_last_id(ar_), newest);
  return 0;
}

int tree_check::check_names() {
  return ar_walk_names(ar_, 0, AR_LATEST_SLICE, [&](ar_name_entries entries) {
    for (const ar_item_info& entry : entries) {
      if (has_slices_ && !slice_ids_.contains(entry.slice_id)) {
        v_.finding("item \"%.*s\" is of slice %u, which has no record", AR_NAME(entry.name),
                   entry.slice_id);
      }
      if (entry.deleted) continue;
      if (const int result = check_version(entry); result < 0) return result;
    }
    return 0;
  });
}

int tree_check::check_version(const ar_item_info& version) {
  for (const auto& [id, stream] : version.streams) {
    add_owner({stream.data_id, version.slice_id, version.data_id});
  }
  lsm_iter links(*ar_->maps->links);
  const std::string key = lsm_alloc_link_key(version.data_id, version.slice_id, version.name);
  const int linked = lsm_lookup_eq(links, std::string_view(key));
  if (linked < 0) return linked;
  linked_names_ += linked;
  if (linked == 0) {
    v_.finding("item \"%.*s\" of slice %u has no hard-link entry", AR_NAME(version.name),
               version.slice_id);
  }

  if (version.notary_id == 0) return 0;
  notary_hash hash;
  const int result = lsm_notary_item_query(ar_->maps->notary, version.notary_id, hash);
  if (result != AR_ERR_INTERNAL) return result;
  v_.finding("item \"%.*s\" of slice %u has no notary entry", AR_NAME(version.name),
             version.slice_id);
  return 0;
}

// Counts the entries of a map, or gives its failure.
int count_entries(lsm& map, uint64_t* count) {
  lsm_iter iter(map);
  int found = lsm_lookup_ge(iter, {});
  for (; found > 0; found = lsm_lookup_next(iter)) ++*count;
  return found;
}

// Only if there are more than the names have found is each of them looked up.
int tree_check::check_links() {
  uint64_t count = 0;
  const int result = count_entries(*ar_->maps->links, &count);
  if (result < 0 || count == linked_names_) return result;
  lsm_iter iter(*ar_->maps->links);
  int found = lsm_lookup_ge(iter, {});
  for (; found > 0; found = lsm_lookup_next(iter)) {
    const ar_link_key link = lsm_key2link_key(iter.key);
    ar_item_info entry;
    const int named = ar_item_query_range(ar_, link.name, link.slice_id, link.slice_id, &entry);
    if (named < 0) return named;
    if (named > 0 && entry.name == link.name && entry.data_id == link.data_id) continue;
    v_.finding("hard link \"%.*s\" of slice %u to data id %" PRIu64 " has no name entry",
               AR_NAME(link.name), link.slice_id, link.data_id);
  }
  return found;
}

int tree_check::check_segments() {
  lsm_iter iter(*ar_->maps->segments);
  int found = lsm_lookup_ge(iter, {});
  for (; found > 0; found = lsm_lookup_next(iter)) {
    const uint64_t id = lsm_key2segment_id(iter.key);
    const segment_info info = lsm_val2segment_info(iter.value);
    segments_.push_back({.id = id, .refs = info.refs, .pages = info.pages});
    claims_.push_back({{info.first_page, info.first_page + info.pages}, "segment", id});
    sizes_.data += int64_t{info.pages} * AR_PAGE_SIZE;
    if (info.has_hash()) dedup_keys_.add(dedup_key_digest(info.hash, static_cast<uint32_t>(id)));
  }
  std::sort(segments_.begin(), segments_.end(),
            [](const segment_tally& a, const segment_tally& b) { return a.id < b.id; });
  return found;
}

// Looking up a key costs a read where the map exceeds the cache, so this is left for the case that
// something is wrong.
int tree_check::check_dedup_keys() {
  key_set stored;
  lsm_iter keys(*ar_->maps->dedup);
  int found = lsm_lookup_ge(keys, {});
  for (; found > 0; found = lsm_lookup_next(keys)) stored.add(dedup_key_digest(keys.key));
  if (found < 0 || stored == dedup_keys_) return found;

  uint64_t with_segment = 0;
  lsm_iter iter(*ar_->maps->segments);
  found = lsm_lookup_ge(iter, {});
  for (; found > 0; found = lsm_lookup_next(iter)) {
    const uint64_t id = lsm_key2segment_id(iter.key);
    const segment_info info = lsm_val2segment_info(iter.value);
    if (!info.has_hash()) continue;
    const int keyed = dedup_map_query(ar_->maps->dedup, info.hash, id);
    if (keyed < 0) return keyed;
    with_segment += keyed;
    if (keyed == 0) v_.finding("segment %" PRIu64 " has no deduplication key", id);
  }
  if (found == 0 && stored.count > with_segment) {
    v_.finding("%" PRIu64 " deduplication keys have no segment", stored.count - with_segment);
  }
  return found;
}

int tree_check::check_extents() {
  lsm_iter iter(*ar_->maps->data);
  int found = lsm_lookup_ge(iter, {});
  for (; found > 0; found = lsm_lookup_next(iter)) {
    const dmap_ext extent = lsm_key2dmap_ext(iter.key);
    const stream_owner* owner = newest_owner(extent.data_id);
    if (has_names_ && (owner == nullptr || owner->slice_id < extent.slice_id)) {
      v_.finding("the extent at %" PRIu64 " that slice %u has of %s belongs to no version",
                 extent.offset, extent.slice_id, describe_item(extent.data_id).c_str());
    }
    const dmap_ext_info place = lsm_val2dmap_ext_info(iter.value);
    if (place.segment_id != 0) count_extent(extent, place);
  }
  return found;
}

void tree_check::count_extent(const dmap_ext& extent, const dmap_ext_info& place) {
  sizes_.user += extent.length;
  segment_tally* segment = find_segment(place.segment_id);
  if (segment == nullptr) {
    v_.finding("segment %" PRIu64 " of %s, at %" PRIu64 ", is not in the segment map",
               place.segment_id, describe_item(extent.data_id).c_str(), extent.offset);
    return;
  }
  ++segment->extents;
  segment->data_id = extent.data_id;
  if (place.position == DMAP_WHOLE || !std::exchange(segment->shared, true)) {
    sizes_.compressed += int64_t{segment->pages} * AR_PAGE_SIZE;
  }
}

void tree_check::check_references() {
  for (const segment_tally& segment : segments_) {
    if (segment.extents == segment.refs && segment.refs != 0) continue;
    v_.finding("%s has %u references and %" PRIu64 " extents",
               describe({.owner = "segment", .segment_id = segment.id}).c_str(), segment.refs,
               segment.extents);
  }
  const ar_size_totals& stated = ar_->slices->sizes();
  compare("the data size", stated.data, sizes_.data);
  // Old headers have no room for these two.
  if (ar_->settings->version < 2) return;
  compare("the user size", stated.user, sizes_.user);
  compare("the compressed size", stated.compressed, sizes_.compressed);
}

int tree_check::claim_unused() {
  uint64_t unused = 0;
  uint64_t deallocated = 0;
  lsm_umap_iter iter(ar_->maps->unused);
  int found = lsm_umap_lookup_ge(&iter, 0);
  for (; found > 0; found = lsm_umap_lookup_next(&iter)) {
    const umap_ext& piece = iter.piece;
    claims_.push_back({{piece.offset, piece.end()}, "unused space"});
    (piece.deallocated ? deallocated : unused) += uint64_t{piece.length} * AR_PAGE_SIZE;
  }
  if (found < 0) return found;
  compare("the unused size", ar_->space->unused_bytes(), unused);
  compare("the deallocated size", ar_->space->deallocated_bytes(), deallocated);
  return 0;
}

void tree_check::claim_bytes(const char* owner, uint64_t start, uint64_t end) {
  if (start < end) claims_.push_back({{start / AR_PAGE_SIZE, end / AR_PAGE_SIZE}, owner});
}

void tree_check::claim_headers() {
  const ar_io& io = *ar_->io;
  const ar_position& position = *ar_->position;
  if (position.first_ci_offs == AR_NO_OFFSET) return;
  if (ar_io_is_object_storage(&io)) {
    claim_bytes("the header's object", 0, io.split_size);
    claim_bytes("the gap before the data", io.meta_area_end, io.data_area_start);
    return;
  }
  const ar_ci& committed = position.committed;
  claim_bytes("the first header", position.first_hdr_offs, position.first_ci_offs + AR_PAGE_SIZE);
  if (committed.hdr_offs != position.first_hdr_offs) {
    claim_bytes("the header", committed.hdr_offs, committed.hdr_offs + committed.hdr_length);
  }
  if (position.ci_offs != position.first_ci_offs) {
    claim_bytes("the CI page", position.ci_offs, position.ci_offs + AR_PAGE_SIZE);
  }
}

void tree_check::check_claims() {
  claim_headers();
  const uint64_t end = ar_io_get_archive_size(ar_->io.get()) / AR_PAGE_SIZE;
  claims_.push_back({{end, UINT64_MAX}, "what lies behind the archive's end"});
  std::sort(claims_.begin(), claims_.end(),
            [](const page_claim& a, const page_claim& b) { return a.pages.start < b.pages.start; });

  page_claim furthest;
  for (const page_claim& claim : claims_) {
    const uint64_t covered = furthest.pages.end;
    if (claim.pages.start > covered) {
      v_.finding("nothing owns the pages [%" PRIu64 "; %" PRIu64 ")", covered, claim.pages.start);
    } else if (claim.pages.start < covered) {
      v_.finding("the pages [%" PRIu64 "; %" PRIu64 ") belong both to %s and to %s",
                 claim.pages.start, std::min(covered, claim.pages.end), describe(furthest).c_str(),
                 describe(claim).c_str());
    }
    if (claim.pages.end > covered) furthest = claim;
  }
}

// Only a stream's newest owner is asked for, and the versions of a name come newest first.
void tree_check::add_owner(const stream_owner& owner) {
  const bool has_newer = !streams_.empty() && streams_.back().data_id == owner.data_id &&
                         streams_.back().slice_id > owner.slice_id;
  if (!has_newer) streams_.push_back(owner);
}

const stream_owner* tree_check::newest_owner(uint64_t data_id) const {
  const auto behind = std::ranges::upper_bound(streams_, data_id, {}, &stream_owner::data_id);
  return behind != streams_.begin() && behind[-1].data_id == data_id ? &behind[-1] : nullptr;
}

segment_tally* tree_check::find_segment(uint64_t id) {
  const auto found = std::ranges::lower_bound(segments_, id, {}, &segment_tally::id);
  return found != segments_.end() && found->id == id ? &*found : nullptr;
}

std::string tree_check::describe_item(uint64_t data_id) const {
  const stream_owner* owner = newest_owner(data_id);
  std::string name;
  if (owner == nullptr ||
      archive_item_query_name_by_item_id(ar_, owner->main_data_id, owner->slice_id, &name) < 0) {
    return kiv_format("data id %" PRIu64, data_id);
  }
  return "item \"" + name + '"';
}

std::string tree_check::describe(const page_claim& claim) {
  const segment_tally* segment = find_segment(claim.segment_id);
  if (segment == nullptr) return claim.owner;
  const std::string text = kiv_format("segment %" PRIu64, segment->id);
  return segment->extents != 0 ? text + " of " + describe_item(segment->data_id) : text;
}

}  // namespace

int archive_validate_trees(int level, archive* ar, const ar_validate_options* options) {
  ar_validation validation(level, ar, options);
  if (const int result = validation.start(); result < 0) return result;
  tree_check(validation).run();
  return validation.finish();
}
