#include "libvornik/trees/filters.h"

#include <algorithm>
#include <cinttypes>
#include <mutex>
#include <utility>

#include "libkiv_io/bug.h"
#include "libkiv_io/process.h"
#include "libvornik/engine/volumes.h"
#include "libvornik/trees/merge.h"

namespace {

// A test decodes at most so many values.
constexpr uint32_t kIndexStep = 128;
// What is written, and read, at once.
constexpr uint32_t kChunkPages = 256;
constexpr uint32_t kChunkBytes = kChunkPages * AR_PAGE_PAYLOAD_SIZE;

lsm_level_filter& filter_of(const lsm& tree, int level) {
  return tree.golomb->levels.at(level - LSM_FIRST_DISK_LEVEL);
}

int first_disk_level(const lsm_merge_state& state) {
  return std::max(state.from, LSM_FIRST_DISK_LEVEL);
}

int64_t lsm_golomb_index_size(const lsm_level_filter& filter) {
  if (!filter.index) return 0;
  return static_cast<int64_t>(filter.index->bytes.size() +
                              std::span(filter.index->entries).size_bytes());
}

// Every change of a level's filter goes through here, so that the cache knows of its memory.
lsm_level_filter exchange_filter(lsm& tree, int level, lsm_level_filter filter) {
  lsm_level_filter& place = filter_of(tree, level);
  ar_page_cache_account_priv(tree.io->cache,
                             lsm_golomb_index_size(filter) - lsm_golomb_index_size(place));
  return std::exchange(place, std::move(filter));
}

void lsm_golomb_index_free(lsm& tree, int level) { exchange_filter(tree, level, {}); }

std::unique_ptr<golomb_index> make_index(std::vector<uint8_t>& bytes, uint64_t count) {
  const auto work = [&] { return golomb_index_create(std::move(bytes), count, kIndexStep); };
  return bytes.size() < (32 << 10) ? work() : on_worker(kiv_pool::cpu, work);
}

int log_chunk(const lsm& tree, const char* verb, int level, uint32_t length, uint64_t offset,
              int error) {
  lsm_log(tree, KIV_LOG_ERROR, "Unable to %s golomb chunk lvl %d %u@%" PRIu64 "%s: %d %s", verb,
          level, length, offset, vol2str(tree.io, offset).c_str(), error, ar_strerror(error));
  return error;
}

// `bytes` grows only by what was read, so a size that is a lie allocates nothing.
int read_chunk(lsm& tree, int level, uint64_t offset, uint32_t length,
               std::vector<uint8_t>& bytes) {
  pagevec pages(tree.io);
  if (int error = pagevec_read(&pages, offset, length, LSM_IO_CLASS)) {
    return log_chunk(tree, "read", level, length, offset, error);
  }
  bytes.resize(bytes.size() + length);
  const int error =
      pagevec_copy_to_buf(&pages, AR_PAGE_GOLOMB, &*(bytes.end() - length), 0, length);
  return error ? log_chunk(tree, "copy", level, length, offset, error) : 0;
}

int write_chunk(lsm& tree, lsm_merge_state& state, uint64_t start, uint32_t length) {
  pagevec pages(tree.io);
  const uint8_t* bytes = &state.golomb.encoder.bytes[start];
  if (int error = pagevec_from_buf(&pages, AR_PAGE_GOLOMB, bytes, length)) {
    lsm_log(tree, KIV_LOG_ERROR, "Unable to copy golomb chunk lvl %d %u@+%" PRIu64 ": %d %s",
            state.to, length, start, error, ar_strerror(error));
    return error;
  }
  if (int error = lsm_space_alloc_and_write(tree, pages)) {
    return log_chunk(tree, "write", state.to, length, pages[0]->offset, error);
  }
  const uint64_t page = pages[0]->offset / AR_PAGE_SIZE;
  lsm_nodes_add(state.allocated, page, pages.size());
  lsm_nodes_join(state.golomb.filter.record.extents, page, pages.size());
  return 0;
}

}  // namespace

void lsm_golomb_alloc(lsm& tree, lsm_filter_value_fn filter_value) {
  if (!tree.golomb) tree.golomb = std::make_unique<lsm_golomb>();
  tree.golomb->filter_value = filter_value;
}

void lsm_golomb_free(lsm& tree) {
  if (!tree.golomb) return;
  for (int level = LSM_FIRST_DISK_LEVEL; level < LSM_MAX_LEVELS; ++level) {
    lsm_golomb_index_free(tree, level);
  }
  const std::unique_ptr<lsm_golomb> old = std::move(tree.golomb);
  if (old->lookups == 0) return;
  const double wrong = 100.0 * old->false_positives;
  lsm_log(tree, KIV_LOG_INFO,
          "nr_lookup=%" PRIu64 " nr_found=%" PRIu64 " false+=%" PRIu64 " (%.2f%%/%.2f%%)",
          old->lookups, old->found, old->false_positives, wrong / old->lookups,
          wrong / std::max<uint64_t>(old->found, 1));
}

int lsm_golomb_lookup(lsm& tree, int level, uint64_t filter_value) {
  if (!tree.golomb || level < LSM_FIRST_DISK_LEVEL) return 1;
  if (tree.levels[level].root == LSM_NO_ROOT) return 0;
  if (int error = lsm_golomb_ctree_read(tree, level)) return error;
  const lsm_level_filter& filter = filter_of(tree, level);
  if (!filter.index) return 1;
  const bool found = golomb_index_find_mod256(*filter.index, filter.record.scale(filter_value));
  tree.golomb->lookups += 1;
  tree.golomb->found += found;
  return found;
}

int lsm_golomb_ctree_read(lsm& tree, int level) {
  if (!tree.golomb) return 0;
  lsm_level_filter& filter = filter_of(tree, level);
  if (filter.index || filter.record.size == 0) return 0;
  std::lock_guard loading(tree.golomb->load_locks[level - LSM_FIRST_DISK_LEVEL]);
  if (filter.index) return 0;
  if (int error = lsm_golomb_read_index(tree, level, filter.index)) return error;
  ar_page_cache_account_priv(tree.io->cache, lsm_golomb_index_size(filter));
  return 0;
}

int lsm_golomb_read_index(lsm& tree, int level, std::unique_ptr<golomb_index>& index) {
  const lsm_filter_record& record = filter_of(tree, level).record;
  std::vector<uint8_t> bytes;
  for (const auto [first, count] : record.extents) {
    for (uint64_t done = 0; done < count; done += kChunkPages) {
      const uint64_t room = std::min<uint64_t>(count - done, kChunkPages) * AR_PAGE_PAYLOAD_SIZE;
      const auto length = static_cast<uint32_t>(std::min(room, record.size - bytes.size()));
      if (int error = read_chunk(tree, level, (first + done) * AR_PAGE_SIZE, length, bytes)) {
        return error;
      }
    }
  }
  bytes.shrink_to_fit();
  index = make_index(bytes, record.nr_items);
  if (index) return 0;
  lsm_log(tree, KIV_LOG_ERROR, "golomb filter %d is corrupted", level);
  return AR_ERR_CORRUPTED;
}

std::vector<uint8_t> lsm_golomb_sb_create(const lsm& tree) {
  lsm_filter_records records;
  for (size_t i = 0; tree.golomb && i < records.size(); ++i) {
    records[i] = tree.golomb->levels[i].record;
  }
  return lsm_filter_records_to_bytes(records);
}

void lsm_golomb_sb2bq(const lsm& tree, bufqueue& queue) {
  const std::vector<uint8_t> bytes = lsm_golomb_sb_create(tree);
  if (!bytes.empty()) bufqueue_put_copy(queue, bytes.data(), bytes.size());
}

int lsm_golomb_sb_parse(lsm& tree, std::span<const uint8_t> bytes) {
  if (bytes.empty()) return 0;
  lsm_filter_records records;
  const std::string fault = tree.golomb ? lsm_filter_records_from_bytes(bytes, records)
                                        : "golomb sb for a map without filters";
  if (!fault.empty()) {
    kiv_log(KIV_LOG_ERROR, "ar#%u: %s", tree.io->id, fault.c_str());
    return AR_ERR_CORRUPTED;
  }
  for (int i = 0; i < LSM_DISK_LEVELS; ++i) {
    exchange_filter(tree, i + LSM_FIRST_DISK_LEVEL, {.record = std::move(records[i])});
  }
  return 0;
}

uint64_t lsm_golomb_size(const lsm& tree) {
  if (!tree.golomb) return 0;
  uint64_t pages = 0;
  for (const lsm_level_filter& filter : tree.golomb->levels) {
    for (const lsm_page_run& extent : filter.record.extents) pages += extent.count;
  }
  return pages * AR_PAGE_SIZE;
}

void lsm_golomb_merge_init(const lsm& tree, lsm_merge_state& state) {
  if (!tree.golomb) return;
  uint64_t keys = state.from == 1 ? tree.frozen.count : 0;
  for (int level = state.from; level <= state.to; ++level) keys += tree.levels[level].count;
  state.golomb.filter.record = lsm_filter_record_for(keys);
  golomb_init_encode_ctx(state.golomb.encoder);
}

void lsm_golomb_merge_add(const lsm& tree, lsm_merge_state& state, lsm_kv key) {
  if (!tree.golomb) return;
  lsm_golomb_builder& builder = state.golomb;
  lsm_filter_record& record = builder.filter.record;
  const uint64_t value = record.scale(tree.golomb->filter_value(key));
  KIV_ASSERT(value >= builder.last);
  if (value == builder.last && record.nr_items != 0) return;
  golomb_encode_mod256(builder.encoder, value - builder.last);
  builder.last = value;
  ++record.nr_items;
}

int lsm_golomb_merge_flush(lsm& tree, lsm_merge_state& state) {
  if (!tree.golomb) return 0;
  for (int level = first_disk_level(state); level <= state.to; ++level) {
    const lsm_nodes& extents = filter_of(tree, level).record.extents;
    state.visited.insert(state.visited.end(), extents.begin(), extents.end());
  }
  auto& [filter, encoder, last] = state.golomb;
  if (filter.record.nr_items == 0) return 0;

  golomb_fini_encode_ctx(encoder);
  filter.record.size = encoder.bytes.size();
  for (uint64_t start = 0; start < filter.record.size; start += kChunkBytes) {
    const uint64_t length = std::min<uint64_t>(filter.record.size - start, kChunkBytes);
    if (int error = write_chunk(tree, state, start, static_cast<uint32_t>(length))) return error;
  }
  filter.index = make_index(encoder.bytes, filter.record.nr_items);
  KIV_ASSERT(filter.index);
  return 0;
}

void lsm_golomb_merge_finish(lsm& tree, lsm_merge_state& state) {
  if (!tree.golomb) return;
  KIV_ASSERT(kiv_co_is_write_locked(tree.lock));
  for (int level = first_disk_level(state); level < state.to; ++level) {
    lsm_golomb_index_free(tree, level);
  }
  const lsm_level_filter old = exchange_filter(tree, state.to, std::move(state.golomb.filter));
  const auto& [record, index] = filter_of(tree, state.to);
  if (index) {
    lsm_log(tree, KIV_LOG_DEBUG,
            "set %d-%d golomb filter %p limit=%" PRIx64 ">>%u size=%" PRIu64 " nr=%" PRIu64
            "/%" PRIu64 " bytes=%.2f exts=%zu",
            state.from, state.to, static_cast<void*>(index.get()), record.limit, record.hash_shift,
            record.size, record.nr_items, state.result.count, 1.0 * record.size / record.nr_items,
            record.extents.size());
  } else if (old.index) {
    lsm_log(tree, KIV_LOG_DEBUG, "set %d-%d golomb filter to none", state.from, state.to);
  }
}

int lsm_golomb_move(lsm& tree, int from, int to) {
  if (!tree.golomb) return 0;
  if (!filter_of(tree, to).record.extents.empty()) {
    lsm_log(tree, KIV_LOG_INFO, "force cleanup of golomb filter %d", to);
    if (int error = lsm_golomb_ctree_free(tree, to)) return error;
  }
  if (filter_of(tree, from).index) {
    lsm_log(tree, KIV_LOG_DEBUG, "move golomb filter %d to %d", from, to);
  }
  exchange_filter(tree, to, exchange_filter(tree, from, {}));
  return 0;
}

int lsm_golomb_ctree_free(lsm& tree, int level) {
  if (!tree.golomb || filter_of(tree, level).record.extents.empty()) return 0;
  lsm_log(tree, KIV_LOG_DEBUG, "set %d golomb filter to none", level);
  for (const auto [page, count] : filter_of(tree, level).record.extents) {
    if (int error = lsm_space_free(tree, page, count)) return error;
  }
  lsm_golomb_index_free(tree, level);
  return 0;
}

int lsm_golomb_clean(lsm& tree) {
  for (int level = LSM_FIRST_DISK_LEVEL; level < LSM_MAX_LEVELS; ++level) {
    if (int error = lsm_golomb_ctree_free(tree, level)) return error;
  }
  return 0;
}
