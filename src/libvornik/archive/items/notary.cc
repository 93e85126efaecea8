#include "libvornik/notary.h"

#include <algorithm>
#include <vector>

#include "libkiv_io/format.h"
#include "libvornik/archive/items/change.h"
#include "libvornik/archive/items/logging.h"
#include "libvornik/archive/items/record.h"
#include "libvornik/archive/items/versions.h"
#include "libvornik/archive/state/admission.h"
#include "libvornik/archive/state/maps.h"
#include "libvornik/maps/notary_map.h"
#include "libvornik/maps/notary_proofs.h"

namespace {

bool has_hash_size(archive* ar, const char* function, std::size_t size, ar_name name) {
  if (size == archive_notary_hash_size(ar)) return true;
  ar_item_log(KIV_LOG_ERROR, ar, "%s: invalid hash size: %zu, must be %d (name=%.*s)", function,
              size, archive_notary_hash_size(ar), AR_NAME(name));
  return false;
}

int compare_with_stored(const ar_item* item, std::span<const uint8_t> hash) {
  std::vector<uint8_t> stored(hash.size());
  const int result = lsm_notary_item_query(item->ar->maps->notary, item->info.notary_id, stored);
  if (result < 0 || std::ranges::equal(stored, hash)) return result;
  ar_item_log(KIV_LOG_ERROR, item->ar,
              "failed to notarize item because it is already notarized with another hash "
              "(name=%.*s)",
              AR_NAME(item->info.name));
  return AR_ERR_INVALID_PARAMS;
}

}  // namespace

uint16_t archive_notary_hash_size(archive* ar) {
  return lsm_notary_map_hash_size(ar->maps->notary);
}

uint8_t archive_notary_hash_alg(archive* ar) { return lsm_notary_map_hash_alg(ar->maps->notary); }

int archive_notary_item_add(ar_item* item, std::span<const uint8_t> hash) {
  archive* ar = item->ar;
  ar_item_info& info = item->info;
  ar_item_change change(item, [&info] {
    return kiv_format("archive_notary_item_add(sid=%u,name=\"%.*s\")", info.slice_id,
                      AR_NAME(info.name));
  });
  if (!has_hash_size(ar, "archive_notary_item_add", hash.size(), info.name)) {
    return AR_ERR_INVALID_PARAMS;
  }
  if (item->gone) return AR_ERR_NOT_FOUND;
  if (info.notary_id != 0) return compare_with_stored(item, hash);
  if (ar_current_slice_id(ar) == 0) {
    ar_item_log(KIV_LOG_ERROR, ar,
                "cannot notarize item because there is no current unfinished slice (name=%.*s)",
                AR_NAME(info.name));
    return AR_ERR_INVALID_PARAMS;
  }
  if (const int refusal = change.start(); refusal < 0) return refusal;
  // Another holder of the item may have been faster.
  if (info.notary_id != 0) return compare_with_stored(item, hash);
  const int result = lsm_notary_item_add(ar->maps->notary, hash, &info.notary_id);
  return change.finish(result < 0 ? result : ar_item_write_back(item));
}

int archive_notary_item_query(archive* ar, const ar_item_info* info, std::span<uint8_t> hash) {
  if (!has_hash_size(ar, "archive_notary_item_query", hash.size(), info->name)) {
    return AR_ERR_INVALID_PARAMS;
  }
  if (info->notary_id == 0) return AR_ERR_NOT_FOUND;
  return lsm_notary_item_query(ar->maps->notary, info->notary_id, hash);
}

int archive_notary_tree_root(archive* ar, std::span<uint8_t> hash) {
  if (hash.size() != archive_notary_hash_size(ar)) return AR_ERR_INVALID_PARAMS;
  // It may write the tree's changed nodes, which a commit must not see half done. Whoever changed
  // them has marked the header.
  const ar_transaction transaction(ar);
  if (lsm_notary_tree_empty(ar->maps->notary)) return AR_ERR_NOT_FOUND;
  return lsm_notary_tree_root(ar->maps->notary, hash);
}

int archive_notary_tree_complete(archive* ar, uint8_t status,
                                 std::span<const uint8_t> transaction) {
  if (const int refusal = archive_check_write_allowed(ar); refusal < 0) return refusal;
  ar_transaction change(ar);
  if (lsm_notary_tree_empty(ar->maps->notary)) {
    ar_item_log(KIV_LOG_ERROR, ar, "archive_notary_tree_complete: current tree is empty");
    return AR_ERR_NOT_FOUND;
  }
  const int result = lsm_notary_tree_complete(ar->maps->notary, status, transaction);
  // These two are refusals: the tree was emptied meanwhile, or the data is too long for a node.
  if (result == AR_ERR_NOT_FOUND || result == AR_ERR_INVALID_PARAMS) return result;
  return change.finish(result);
}

int archive_notary_item_status_query(archive* ar, const ar_item_info* info, uint8_t* status) {
  if (info->notary_id == 0) return AR_ERR_NOT_FOUND;
  return lsm_notary_item_status_query(ar->maps->notary, info->notary_id, status);
}

int archive_notary_proof_query(archive* ar, const ar_item_info* info, lsm_notary_proof** proof) {
  *proof = nullptr;
  if (info->notary_id == 0) return AR_ERR_NOT_FOUND;
  return lsm_notary_item_proof_query(ar->maps->notary, info->notary_id, proof);
}

lsm_notary_proof* archive_notary_proof_alloc(archive* ar, uint8_t capacity) {
  return lsm_notary_proof_alloc(capacity, archive_notary_hash_size(ar));
}

void archive_notary_proof_free(lsm_notary_proof* proof) { lsm_notary_proof_free(proof); }
