#include "libvornik/archive/session/reports.h"

#include <cinttypes>

#include "libkiv_io/format.h"
#include "libkiv_io/log.h"
#include "libvornik/archive/items/items.h"
#include "libvornik/archive/segments/segments.h"
#include "libvornik/archive/session/autocommit.h"
#include "libvornik/archive/slices/slices.h"
#include "libvornik/archive/space/space.h"
#include "libvornik/archive/state/keys.h"
#include "libvornik/archive/state/maps.h"
#include "libvornik/archive/state/position.h"
#include "libvornik/archive/state/settings.h"
#include "libvornik/archive/state/statistics.h"
#include "libvornik/archive/state/throttle.h"
#include "libvornik/base/hex.h"
#include "libvornik/engine/volumes.h"
#include "libvornik/engine/writes.h"
#include "libvornik/maps/notary_map.h"
#include "libvornik/maps/unused_map.h"
#include "libvornik/trees/filters.h"

namespace {

constexpr uint64_t kNoSplitFrom = 0xFFFFFFFFFFFFF000;

std::array<const lsm*, 9> maps_in_log_order(const ar_maps& maps) {
  return {maps.items,  maps.data,   maps.segments, maps.dedup, maps.links,
          maps.unused, maps.slices, maps.keys,     maps.notary};
}

// Pages read, written and held.
std::string page_counts(const lsm& map) {
  return kiv_format("%" PRIu64 "/%" PRIu64 "/%" PRIu64, map.rd_stats.rd_leaf + map.rd_stats.rd_dir,
                    map.wr_pages, lsm_get_tree_sz(map) / AR_PAGE_SIZE);
}

void dump_reading(int level, archive* ar) {
  const ar_maps& maps = *ar->maps;
  kiv_log(level,
          "ar#%u: items: opened=%u read=%" PRIu64 "MB write=%" PRIu64 "MB queue=%" PRIu64
          "MB data/c=%" PRIu64 "MB",
          ar->io->id, ar->items->open_count(), ar->statistics->user_read >> 20,
          ar->statistics->user_written >> 20, ar->throttle->segment_bytes() >> 20,
          ar->autocommit->uncommitted_bytes() >> 20);
  kiv_log(level, "lsm#%u: pgs r/w/s: name=%s data=%s dedup=%s seg=%s umap=%s", ar->io->id,
          page_counts(*maps.items).c_str(), page_counts(*maps.data).c_str(),
          page_counts(*maps.dedup).c_str(), page_counts(*maps.segments).c_str(),
          page_counts(*maps.unused).c_str());
  ar_io_stats_dump(level, ar->io.get());
}

void dump_writing(int level, archive* ar) {
  ar_io_write_dump(level, ar->io.get());
  ar_segments_stat_dump(level, ar, ar->segments->stats());
  ar_space_usage usage;
  archive_get_space_usage(ar, &usage);
  archive_space_usage_dump(level, ar, usage);
}

void dump_waits(int level, archive* ar) {
  const ar_stage_times times = ar->statistics->total_times();
  kiv_log(level,
          "ar#%u: wait stats: wr %" PRIu64 " rd %" PRIu64 " compr %" PRIu64 " decompr %" PRIu64
          " (ms)",
          ar->io->id, times.write / 1000, times.read / 1000, times.compression / 1000,
          times.decompression / 1000);
}

std::string describe_chain_start(archive* ar) {
  const uint64_t offset = ar->space->chain_start_pg() * AR_PAGE_SIZE;
  std::string text = std::to_string(offset);
  if (const ar_vol* volume = vol_to_name(ar->io.get(), offset)) {
    text += kiv_format(":%u:%" PRIu64, volume->index, offset - volume->start);
  }
  return text;
}

std::string describe_limits(const ar_io& io) {
  std::string text;
  if (io.split_size != 0 && io.split_size < kNoSplitFrom) {
    text += kiv_format(" split=%" PRIu64 "MB", io.split_size >> 20);
  }
  if (io.write.rate.rate() != 0) {
    text += kiv_format(" wr=%uKB", io.write.rate.rate() >> 10);
  } else if (io.write.rate.percent() != 0) {
    text += kiv_format(" wr=%u%%", io.write.rate.percent());
  }
  if (io.read.rate.rate() != 0) text += kiv_format(" rd=%uKB", io.read.rate.rate() >> 10);
  return text;
}

std::string describe_flags(archive* ar) {
  const ar_settings& settings = *ar->settings;
  const auto flag = [](bool set, char letter) { return set ? letter : '-'; };
  return {flag(settings.dedup, 'd'),
          flag(ar->keys->alg() != AR_ENCR_NONE, 'e'),
          flag(!lsm_notary_tree_empty(ar->maps->notary), 'n'),
          flag(settings.autocommit.enabled, 'a'),
          flag(settings.allow_upgrade, 'u'),
          flag(settings.flush_on_commit, 'm'),
          flag(!ar->io->direct, 'b'),
          flag((ar->io->features & AR_IO_NETWORK_SHARE) != 0, 'h'),
          flag(ar->io->check_write_protection, 'p')};
}

}  // namespace

uint64_t headers_size(const archive* ar) {
  const ar_position& position = *ar->position;
  if (position.first_ci_offs == AR_NO_OFFSET) return 0;
  const ar_ci& committed = position.committed;
  if (ar_io_is_object_storage(ar->io.get())) return committed.hdr_length + AR_PAGE_SIZE;

  uint64_t size = 0;
  if (position.first_hdr_offs != AR_NO_OFFSET) {
    size += position.first_ci_offs + AR_PAGE_SIZE - position.first_hdr_offs;
  }
  if (committed.hdr_offs != position.first_hdr_offs) size += committed.hdr_length;
  if (position.ci_offs != AR_NO_OFFSET && position.ci_offs != position.first_ci_offs) {
    size += AR_PAGE_SIZE;
  }
  return size;
}

uint64_t reserved_size(const archive* ar) {
  const ar_io& io = *ar->io;
  if (!ar_io_is_object_storage(&io)) return 0;
  return io.data_area_start - io.meta_area_end + io.split_size - headers_size(ar);
}

uint64_t archive_get_size(const archive* ar) {
  return ar_io_get_archive_size(ar->io.get()) - reserved_size(ar);
}

void archive_get_space_usage(archive* ar, ar_space_usage* usage) {
  const ar_hdr_sizes sizes = ar->slices->save_sizes();
  *usage = {.meta = headers_size(ar) + lsm_golomb_size(*ar->maps->dedup),
            .data = sizes.data,
            .deallocated = ar->space->deallocated_bytes(),
            .unused = ar->space->unused_bytes(),
            .compressed = sizes.compr,
            .user = sizes.user};
  for (const lsm* map : ar->maps->all()) usage->meta += lsm_get_tree_sz(*map);
  usage->total = usage->meta + usage->data + usage->unused + usage->deallocated;
}

int check_space_usage(archive* ar, uint64_t total) {
  const uint64_t difference = archive_get_size(ar) - total;
  if (difference == 0) return 0;
  kiv_log(KIV_LOG_ERROR, "ar#%u: space usage mismatch (%+" PRId64 " bytes)", ar->io->id,
          static_cast<int64_t>(difference));
  return AR_ERR_INVALID_PARAMS;
}

void archive_space_usage_dump(int level, archive* ar, const ar_space_usage& usage) {
  const auto percent = [&](uint64_t bytes) {
    return usage.total != 0 ? 100 * static_cast<double>(bytes) / static_cast<double>(usage.total)
                            : 0;
  };
  kiv_log(level,
          "ar#%u: slices=%u user=%" PRIu64 "MB data=%" PRIu64 "MB meta=%" PRIu64
          "MB unused=%" PRIu64 "MB/%.2f%% deallocated=%" PRIu64 "MB/%.2f%%",
          ar->io->id, ar->slices->count(), usage.user >> 20, usage.data >> 20, usage.meta >> 20,
          usage.unused >> 20, percent(usage.unused), usage.deallocated >> 20,
          percent(usage.deallocated));
}

void archive_state_dump(int level, archive* ar) {
  if (kiv_log_quiet(level)) return;
  if (ar->statistics->has_read()) dump_reading(level, ar);
  if (ar->statistics->has_written()) dump_writing(level, ar);
}

void archive_stats_dump(int level, archive* ar, uint32_t mask) {
  const auto maps = maps_in_log_order(*ar->maps);
  if (mask & AR_STATS_IO) ar_io_stats_dump(level, ar->io.get());
  if (mask & AR_STATS_MAPS) {
    for (const lsm* map : maps) lsm_rd_stats_dump(level, *map);
  }
  if (ar_is_readonly(ar)) return;

  if (mask & AR_STATS_ALLOCATOR) ar->space->stats_dump(level);
  const std::string commits = ar_perf_time_stat_dump(&ar->statistics->commits);
  if ((mask & AR_STATS_COMMITS) && !commits.empty()) {
    kiv_log(level, "ar#%u: commits: %s", ar->io->id, commits.c_str());
  }
  if (mask & AR_STATS_WAITS) dump_waits(level, ar);
  if (mask & AR_STATS_MAPS) {
    for (const lsm* map : maps) lsm_stats_dump(level, *map);
  }
  if (mask & AR_STATS_SEGMENTS) ar_segments_stat_dump(level, ar, ar->segments->stats());
}

void ar_update_bottleneck(archive* ar) {
  ar->statistics->start_timer([ar] { archive_state_dump(KIV_LOG_INFO, ar); });
}

std::string archive_describe(archive* ar) {
  const ar_io& io = *ar->io;
  const ar_ci& committed = ar->position->committed;
  const std::string& type = ar->settings->meta[AR_META_TYPE];
  return kiv_format("mode=%s reopen=%d:%d commit=%" PRIu64 "/%" PRIu64 " size=%s/%" PRIu64
                    "%s uuid=%s type=%s features=%s",
                    ar_mode_to_string(io.mode), ar_io_reopen_enabled(&io) ? 1 : 0,
                    io.retry.timeout_ms, committed.reuse_seq, committed.commit_seq,
                    describe_chain_start(ar).c_str(), archive_get_size(ar),
                    describe_limits(io).c_str(), hex_encode(ar->position->uuid).c_str(),
                    type.empty() ? "(null)" : type.c_str(), describe_flags(ar).c_str());
}
