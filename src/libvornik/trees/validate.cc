#include "libvornik/trees/validate.h"

#include <cinttypes>
#include <shared_mutex>

#include "libvornik/trees/filters.h"
#include "libvornik/trees/iterator.h"

namespace {

// Leaves `filter` without an index if the level has none.
int read_filter(lsm& tree, int level, lsm_level_filter& filter) {
  if (!tree.golomb) return 0;
  std::shared_lock reading(tree.lock);
  filter.record = tree.golomb->levels[level - LSM_FIRST_DISK_LEVEL].record;
  return filter.record.size == 0 ? 0 : lsm_golomb_read_index(tree, level, filter.index);
}

// The cursor checks the nodes and their order; what is left are the totals and the filter.
int walk_level(lsm& tree, int level, const lsm_level_filter& filter, lsm_nodes& nodes) {
  tree.levels[level].root_page.reset();
  lsm_iter iter;
  lsm_iter_init_ex(tree, iter, level, level, false, &nodes);
  uint64_t count = 0;
  uint64_t unfiltered = 0;
  int found = lsm_lookup_gt(iter, {});
  for (; found > 0; found = lsm_lookup_next(iter), ++count) {
    if (!filter.index) continue;
    const uint64_t value = filter.record.scale(tree.golomb->filter_value(iter.key));
    unfiltered += !golomb_index_find_mod256(*filter.index, value);
  }
  if (found < 0) return found;

  uint64_t size = 0;
  for (const lsm_page_run& run : nodes) size += uint64_t{run.count} * AR_PAGE_SIZE;
  const lsm_ctree& stated = tree.levels[level];
  if (count == stated.count && size == stated.size && unfiltered == 0) return 0;
  lsm_log(tree, KIV_LOG_ERROR,
          "ctree %d has %" PRIu64 " of %" PRIu64 " entries and %" PRIu64 " of %" PRIu64
          " bytes; its filter lacks %" PRIu64 " keys",
          level, count, stated.count, size, stated.size, unfiltered);
  return AR_ERR_CORRUPTED;
}

}  // namespace

int lsm_validate(lsm& tree, lsm_nodes& pages) {
  int result = 0;
  const auto note = [&](int error) {
    if (error && (result == 0 || result == AR_ERR_CORRUPTED)) result = error;
  };
  note(lsm_delayed_decrypt(tree));
  ar_io_forget_pages(tree.io);
  for (int level = LSM_FIRST_DISK_LEVEL; level < LSM_MAX_LEVELS; ++level) {
    lsm_level_filter filter;
    lsm_nodes nodes;
    note(read_filter(tree, level, filter));
    note(walk_level(tree, level, filter, nodes));
    pages.insert(pages.end(), nodes.begin(), nodes.end());
    pages.insert(pages.end(), filter.record.extents.begin(), filter.record.extents.end());
  }
  return result;
}
