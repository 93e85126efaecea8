#include "libvornik/archive/inspect/header_dump.h"

#include <algorithm>
#include <cinttypes>
#include <cstdio>
#include <ctime>

#include "libkiv_io/log.h"
#include "libvornik/archive/format/header.h"
#include "libvornik/archive/inspect/printers.h"
#include "libvornik/base/big_endian.h"
#include "libvornik/base/hex.h"
#include "libvornik/engine/volumes.h"
#include "libvornik/maps/unused_map.h"
#include "libvornik/packing/filter_record.h"
#include "libvornik/packing/superblock.h"

namespace {

using Bytes = std::span<const uint8_t>;

bool has_magic(Bytes stream) {
  return stream.size() >= AR_HDR_FIXED_SIZE &&
         std::equal(AR_HDR_MAGIC.begin(), AR_HDR_MAGIC.end(), stream.begin());
}

std::string time_to_str(uint64_t day) {
  const auto seconds = static_cast<std::time_t>(day * 86'400);
  std::tm date{};
  std::array<char, 9> text{};
  if (gmtime_r(&seconds, &date) == nullptr) return "";
  return {text.data(), std::strftime(text.data(), text.size(), "%d-%m-%y", &date)};
}

void lsm_sb_print_all(const ar_hdr_items& items) {
  static constexpr std::array kNames = {"items",  "dmap", "segment_map", "dedup_map", "nlink_map",
                                        "slices", "umap", "keys",        "notary"};
  std::printf("\"lsm\": {");
  for (std::size_t map = 0; map < kNames.size(); ++map) {
    if (map != 0) std::printf(",");
    lsm_dump_sb(items[map], kNames[map]);
  }
  std::printf("},");
}

void meta_dump(Bytes item) {
  uint32_t key = 0;
  for (const std::string& value : meta_decode(item)) {
    std::printf(", \"%s\": \"%s\"", ar_meta_key_name(key++),
                archive_json_escape_string(value).c_str());
  }
}

void meta_print(const ar_hdr_fixed& fixed, Bytes item) {
  std::printf("\"meta\": {\"compr_lvl\": %u", fixed.settings.compr_lvl);
  ar_print_numbers({{"encr_alg", fixed.keys.alg},
                    {"dedup_alg", fixed.settings.dedup},
                    {"split_size", fixed.space.split_size},
                    {"ctime", fixed.position.ctime},
                    {"mtime", fixed.position.mtime}});
  std::printf(", \"uuid\": \"%s\"", hex_encode(fixed.position.uuid).c_str());
  meta_dump(item);
  std::printf("},");
}

void slices_print(const ar_hdr_slices& slices) {
  std::printf("\"slices\": { \"count\": %u,", slices.count);
  archive_hdr_slice_print("current", slices.cur_sid, slices.current);
  std::printf(",");
  archive_hdr_slice_print("last", slices.last_sid, slices.last);
  std::printf("},");
}

void space_usage_print(const ar_hdr_fixed& fixed) {
  std::printf("\"space_usage\": {\"data\": %" PRIu64, fixed.sizes.data);
  ar_print_numbers({{"unused", fixed.space.unused},
                    {"deallocated", fixed.space.deallocated},
                    {"user_size", fixed.sizes.user},
                    {"compr_size", fixed.sizes.compr}});
  std::printf("},");
}

// The days on which the archive has grown, oldest first.
int murel_history_print(uint32_t ar_id, Bytes item) {
  murel_history history;
  int result = murel_history_parse(ar_id, item, history);
  uint64_t previous = 0;
  for (uint32_t age = history.sizes.size(); age-- != 0 && result == 0;) {
    const uint64_t size = history.sizes[age];
    if (size < previous) {
      kiv_log(KIV_LOG_ERROR, "murel history[%u] %" PRIu64 " is lesser than previous size %" PRIu64,
              age, size, previous);
      result = AR_ERR_CORRUPTED;
    } else if (size > previous) {
      std::printf("%s{\"date\": \"%s\", \"size\": \"%#" PRIx64 "\", \"diff\": \"%#" PRIx64 "\"}",
                  previous == 0 ? "\"murel_history\": [" : ",",
                  time_to_str(history.day - age).c_str(), size, size - previous);
      previous = size;
    }
  }
  if (previous != 0) std::printf("],");
  return result;
}

int unused_print(Bytes item) {
  std::printf("\"unused\": ");
  const int result = lsm_umap_hdr_dump(item);
  std::printf(",");
  return result;
}

int vols_print(Bytes item) {
  std::vector<ar_ci_volume> volumes;
  for (; item.size() >= AR_VOL_ENTRY_SIZE; item = item.subspan(AR_VOL_ENTRY_SIZE)) {
    volumes.push_back({.index = load_be32(item.data()), .start = load_be64(&item[4])});
  }
  ar_print_volumes(volumes);
  return item.empty() ? 0 : AR_ERR_CORRUPTED;
}

int find_and_print(archive* ar, uint32_t volume, uint64_t offset, ar_error* error) {
  ar_found_header header;
  int result = ar_search_archive(ar, false, volume, offset, header, error);
  if (result == 0) return ar_dump_finish(archive_hdr_dump(ar, header));
  if (result > 0) result = AR_ERR_CORRUPTED;
  kiv_log(KIV_LOG_ERROR, "ar#%u: failed to open archive path=\"%s\", err=%d", ar->io->id,
          ar->io->path.c_str(), result);
  return result;
}

}  // namespace

int archive_hdr_print_fixed(const char* prefix, uint64_t offset, uint32_t aligned_size,
                            Bytes stream) {
  if (!has_magic(stream)) return AR_ERR_CORRUPTED;
  const ar_hdr_fixed fixed = hdr_fixed_from_disk(stream);
  const ar_hdr_position& position = fixed.position;
  const ar_hdr_slices& slices = fixed.slices;
  ar_slice last;
  ar_slice_from_disk(slices.last, &last);

  std::printf("%s{\"fsize\": %" PRIu64, prefix, fixed.space.fsize);
  ar_print_numbers({{"offset", offset}, {"aligned_size", aligned_size}, {"size", fixed.size}});
  std::printf(", \"magic\": \"%.4s\"", AR_HDR_MAGIC.data());
  ar_print_numbers({{"ver", fixed.version},
                    {"ci_offs", position.ci_offs},
                    {"first_ci_offs", position.first_ci_offs},
                    {"first_hdr_offs", position.first_hdr_offs},
                    {"prev_hdr_offs", position.prev_hdr_offs},
                    {"last_item_id", position.last_item_id},
                    {"cur_sid", slices.cur_sid},
                    {"last_full_sid", last.base_id},
                    {"last_sid", slices.last_sid},
                    {"next_sid", slices.next_sid},
                    {"commit_seq", position.commit_seq},
                    {"reuse_seq", position.reuse_seq},
                    {"chain_start_pg", fixed.space.chain_start_pg},
                    {"last_segment_id", slices.last_segment_id},
                    {"full_begin_seg_id", slices.full_begin_seg_id},
                    {"full_end_seg_id", slices.full_end_seg_id},
                    {"diff_begin_seg_id", slices.diff_begin_seg_id}});
  std::printf(", \"features\": \"0x%" PRIx64 "\", \"features_ro\": \"0x%" PRIx64
              "\", \"features_rw\": \"0x%" PRIx64 "\", \"mode\": \"%s\"",
              fixed.settings.features, fixed.settings.features_ro, fixed.settings.features_rw,
              ar_mode_to_string(static_cast<ar_mode>(ar_flags_get_write_mode(position.flags))));
  ar_print_numbers({{"reuse_delay", fixed.settings.reuse_delay},
                    {"next_reuse_seq", position.next_reuse_seq},
                    {"next_reuse_time", position.next_reuse_time}});
  return 0;
}

int archive_hdr_print(uint32_t ar_id, const char* prefix, uint64_t offset, Bytes stream) {
  int result = archive_hdr_print_fixed(prefix, offset, stream.size(), stream);
  if (result < 0) return result;
  std::printf(",");
  const auto note = [&](int part) {
    if (part < 0) result = part;
  };

  const ar_hdr_fixed fixed = hdr_fixed_from_disk(stream);
  ar_hdr_items items;
  note(hdr_split_var_part(ar_id, items, stream));
  lsm_sb_print_all(items);
  meta_print(fixed, items[AR_HDR_META]);
  slices_print(fixed.slices);
  space_usage_print(fixed);
  note(lsm_golomb_sb_print(items[AR_HDR_GOLOMB]));
  note(murel_history_print(ar_id, items[AR_HDR_HISTORY]));
  note(unused_print(items[AR_HDR_UNUSED]));
  note(vols_print(items[AR_HDR_VOLUMES]));
  std::printf("}\n");
  return result;
}

int archive_hdr_dump(const archive* ar, const ar_found_header& header) {
  return archive_hdr_print(ar->io->id, "", header.offset, header.stream);
}

std::vector<uint8_t> archive_hdr_from_buf(Bytes pages) {
  if (pages.size() < AR_PAGE_SIZE || !has_magic(pages.subspan(AR_PAGE_HEADER_SIZE))) return {};
  const uint32_t size = hdr_fixed_from_disk(pages.subspan(AR_PAGE_HEADER_SIZE)).size;
  if (size < AR_HDR_FIXED_SIZE || get_nr_pages_for_data(size) > pages.size() / AR_PAGE_SIZE) {
    return {};
  }
  std::vector<uint8_t> stream;
  for (; stream.size() < size; pages = pages.subspan(AR_PAGE_SIZE)) {
    stream.insert(stream.end(), pages.begin() + AR_PAGE_HEADER_SIZE, pages.begin() + AR_PAGE_SIZE);
  }
  stream.resize(size);
  return stream;
}

ar_hdr_summary archive_hdr_parse_fixed(Bytes stream) {
  const ar_hdr_fixed fixed = hdr_fixed_from_disk(stream);
  return {.size = fixed.size,
          .reuse_seq = fixed.position.reuse_seq,
          .commit_seq = fixed.position.commit_seq,
          .chain_start_pg = fixed.space.chain_start_pg,
          .ci_offs = fixed.position.ci_offs,
          .mode = ar_flags_get_write_mode(fixed.position.flags),
          .encr_alg = fixed.keys.alg};
}

int archive_hdr_parse_volumes(ar_io* io, Bytes stream) {
  ar_hdr_items items;
  const int result = hdr_split_var_part(io->id, items, stream);
  return result < 0 ? result : vol_parse_info(io, items[AR_HDR_VOLUMES]);
}

int archive_dump_headers(ar_io_dir* dir, const std::string& name, uint32_t volume, uint64_t offset,
                         ar_error* error) {
  const std::unique_ptr<archive, decltype(&archive_free)> ar(archive_alloc(), archive_free);
  ar_io_set_dir(ar->io.get(), dir, name, AR_MODE_READONLY);
  int result = vol_check_name(ar->io.get(), name, error);
  if (result == 0) result = find_and_print(ar.get(), volume, offset, error);
  const uint32_t id = ar->io->id;
  const int closed = ar_io_fini(ar->io.get(), error);
  if (closed < 0) kiv_log(KIV_LOG_ERROR, "ar#%u: failed to close archive: err=%d", id, closed);
  return result < 0 ? result : closed;
}
