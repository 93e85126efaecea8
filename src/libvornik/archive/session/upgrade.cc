#include "libvornik/archive/session/upgrade.h"

#include <mutex>

#include "libkiv_io/log.h"
#include "libvornik/archive/items/items.h"
#include "libvornik/archive/session/commit.h"
#include "libvornik/archive/slices/slices.h"
#include "libvornik/archive/state/maps.h"
#include "libvornik/archive/state/settings.h"
#include "libvornik/archive/state/transactions.h"
#include "libvornik/trees/merge.h"

namespace {

int ar_force_merge_tree(lsm* map) { return lsm_merge_rewrite(*map); }

int upgrade_maps(archive* ar, uint16_t version) {
  if (version < 3) {
    if (const int result = ar_upgrade_link_flags(ar)) return result;
  }
  if (version < 6) {
    if (const int result = ar_slice_compat_set_last_segment(ar)) return result;
  }
  if (!ar->settings->dedup) return 0;
  kiv_log(KIV_LOG_INFO, "ar#%u: Upgrade ver.7: create golomb filter", ar->io->id);
  return ar_force_merge_tree(ar->maps->dedup);
}

}  // namespace

int archive_open_compat(archive* ar) {
  const ar_settings& settings = *ar->settings;
  if (settings.version == AR_HDR_VERSION) return 0;
  if (settings.version < 2) {
    if (const int result = ar_slice_compat_sum_sizes(ar)) return result;
  }
  if (ar_is_readonly(ar)) return 0;
  if (settings.allow_upgrade) {
    ar->pending_upgrade = archive_format_upgrade;
  } else if (settings.version != 7) {
    kiv_log(KIV_LOG_ERROR, "Upgrade is not allowed (archive version %d)", settings.version);
    return AR_ERR_READ_ONLY;
  }
  return 0;
}

int archive_format_upgrade(archive* ar) {
  const std::lock_guard lock(ar->transactions->upgrade_mutex);
  if (ar->pending_upgrade == nullptr) return archive_get_write_error(ar);

  ar_transaction transaction(ar);
  const int result = upgrade_maps(ar, ar->settings->version);
  ar->pending_upgrade = nullptr;
  if (result == 0) ar->settings->version = archive_hdr_version(ar);
  if (transaction.finish(result) != 0) return result;
  return commit(ar, "open_compat", 0);
}
