#include "libvornik/archive/session/header_reader.h"

#include <cinttypes>

#include "libkiv_io/log.h"
#include "libvornik/archive/session/life.h"
#include "libvornik/archive/session/recovery.h"
#include "libvornik/archive/session/upgrade.h"
#include "libvornik/archive/slices/slices.h"
#include "libvornik/archive/space/space.h"
#include "libvornik/archive/state/keys.h"
#include "libvornik/archive/state/maps.h"
#include "libvornik/archive/state/position.h"
#include "libvornik/archive/state/settings.h"
#include "libvornik/engine/volume_identity.h"
#include "libvornik/engine/volumes.h"
#include "libvornik/maps/notary_map.h"
#include "libvornik/maps/unused_map.h"
#include "libvornik/trees/filters.h"

namespace {

int corrupted(const archive* ar, const char* what) {
  kiv_log(KIV_LOG_ERROR, "ar#%u: %s", ar->io->id, what);
  return AR_ERR_CORRUPTED;
}

// Whatever lies behind `fsize` but the copy of the commit page will be cut off.
int check_size(const archive* ar, uint64_t fsize) {
  const ar_io* io = ar->io.get();
  const bool objects = ar_io_is_object_storage(io);
  if (!objects && io->allocated_size < fsize) {
    kiv_log(KIV_LOG_ERROR,
            "ar#%u: archive file size (%" PRIu64 ") is less than needed (%" PRIu64
            "). Assume the archive is corrupted",
            io->id, io->allocated_size, fsize);
    return AR_ERR_CORRUPTED;
  }
  const uint64_t commit_offs = ar->position->committed.offs;
  if (objects ? commit_offs < io->split_size : commit_offs + AR_PAGE_SIZE == fsize) return 0;
  return corrupted(ar, "commit info does not lie at the end that its header gives");
}

int hdr_parse_fixed_part(archive* ar, const ar_hdr_fixed& fixed) {
  const uint32_t id = ar->io->id;
  if (const int result = ar->position->load(id, fixed)) return result;
  ar->settings->version = fixed.version;
  if (const int result = ar->settings->load(id, fixed.settings, !ar_is_readonly(ar))) return result;
  if (((fixed.settings.features & AR_FEATURE_OBJECT_STORAGE) != 0) !=
      ar_io_is_object_storage(ar->io.get())) {
    return corrupted(ar, "object storage flag does not match to actual storage type");
  }
  if (const int result = ar->keys->load(fixed.keys)) return result;
  if (const int result = ar->slices->load(fixed.slices)) return result;
  if (const int result = ar->slices->load_sizes(fixed.sizes)) return result;
  if (const int result = ar->space->load(fixed.space)) return result;
  return check_size(ar, fixed.space.fsize);
}

int load_volumes(archive* ar, std::span<const uint8_t> table) {
  ar_io* io = ar->io.get();
  const ar_ci& ci = ar->position->committed;
  const ar_vol* of_commit = vol_last(io);
  if (const int result = vol_parse_info(io, table)) return result;
  vol_list_files(io);
  if (vol_last(io) == of_commit && of_commit->start <= ci.offs) return 0;
  return corrupted(ar, "the volume table does not end with the volume of its commit info");
}

int load_settings(archive* ar, const ar_hdr_items& items) {
  ar_settings& settings = *ar->settings;
  const std::vector<std::string> values = meta_decode(items[AR_HDR_META]);
  std::copy(values.begin(), values.end(), settings.meta.begin());
  if (!settings.dedup || ar_is_readonly(ar)) return 0;
  return dedup_decode(ar->io->id, items[AR_HDR_DEDUP], settings.hash_window);
}

int load_maps(archive* ar, const ar_hdr_fixed& fixed, const ar_hdr_items& items) {
  const auto maps = ar->maps->all();
  const bool has_notary = fixed.version >= 7;
  for (std::size_t item = 0; item < maps.size(); ++item) {
    if (item == AR_HDR_NOTARY_MAP && !has_notary) continue;
    if (const int result = lsm_sb_read(*maps[item], items[item])) return result;
  }
  if (has_notary) {
    const ar_hdr_notary& notary = fixed.notary;
    const int result = lsm_notary_map_state_load(
        ar->maps->notary, {notary.degree, notary.hash_alg, notary.completed, notary.item_id});
    if (result != 0) return result;
  }
  if (const int result = lsm_golomb_sb_parse(*ar->maps->dedup, items[AR_HDR_GOLOMB])) return result;
  return lsm_umap_mem_tree_read(ar->maps->unused, items[AR_HDR_UNUSED]);
}

int load_history(archive* ar, uint64_t fsize, std::span<const uint8_t> item) {
  ar_position& position = *ar->position;
  if (ar_io_is_object_storage(ar->io.get())) {
    position.history = murel_history_create(position.mtime, fsize);
    return murel_history_parse(ar->io->id, item, *position.history);
  }
  return item.empty() ? 0 : corrupted(ar, "object history is not supported on non-object storage");
}

int hdr_parse_var_part(archive* ar, const ar_hdr_fixed& fixed, std::span<const uint8_t> stream) {
  ar_hdr_items items;
  if (const int result = hdr_split_var_part(ar->io->id, items, stream)) return result;
  if (const int result = load_volumes(ar, items[AR_HDR_VOLUMES])) return result;
  if (const int result = load_settings(ar, items)) return result;
  if (const int result = load_maps(ar, fixed, items)) return result;
  return load_history(ar, fixed.space.fsize, items[AR_HDR_HISTORY]);
}

}  // namespace

int archive_hdr_read(archive* ar, const ar_found_header& header) {
  if (const int result = hdr_verify(ar->io->id, header.stream, header.offset)) return result;
  const ar_hdr_fixed fixed = hdr_fixed_from_disk(header.stream);
  if (const int result = hdr_parse_fixed_part(ar, fixed)) return result;
  archive_lsm_init(ar);
  archive_encr_init_lsm(ar);
  if (const int result = hdr_parse_var_part(ar, fixed, header.stream)) return result;
  if (const int result = archive_open_compat(ar)) return result;
  return ar_recover(ar, fixed.space.fsize, header);
}
