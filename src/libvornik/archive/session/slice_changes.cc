#include "libvornik/archive/session/slice_changes.h"

#include <mutex>

#include "libkiv_io/log.h"
#include "libkiv_io/random.h"
#include "libvornik/archive/items/items.h"
#include "libvornik/archive/session/commit.h"
#include "libvornik/archive/slices/slices.h"
#include "libvornik/archive/space/space.h"
#include "libvornik/archive/state/admission.h"
#include "libvornik/archive/state/settings.h"
#include "libvornik/archive/state/transactions.h"
#include "libvornik/base/hex.h"
#include "libvornik/engine/volumes.h"

namespace {

int refuse(archive* ar, const char* action, const char* reason, int code = AR_ERR_INVALID_PARAMS) {
  kiv_log(KIV_LOG_ERROR, "ar#%u: can't %s: %s", ar->io->id, action, reason);
  return code;
}

// Checks that a slice of this type could begin now, and gives the record of its base. A full slice
// has none, and an incremental needs only the id.
int find_base(archive* ar, const char* action, uint8_t type, ar_slice* base) {
  if (archive_slice_unfinished(ar)) return refuse(ar, action, "a slice is being written");
  if (type == AR_SLICE_FULL) return 0;
  if (type != AR_SLICE_INCREMENTAL && type != AR_SLICE_DIFFERENTIAL) {
    return refuse(ar, action, "unknown slice type");
  }
  base->id = ar->slices->last().base_id;
  if (base->id == 0) return refuse(ar, action, "there is no slice to build on");
  if (type == AR_SLICE_INCREMENTAL) return 0;
  const int result = archive_slice_query(ar, base->id, base);
  return result == AR_ERR_NOT_FOUND ? refuse(ar, action, "the full slice was removed") : result;
}

int choose_uuid(archive* ar, const ar_uuid* wanted, ar_uuid* uuid) {
  if (wanted == nullptr) {
    return kiv_get_urandom(uuid->data(), uuid->size()).failed() ? AR_ERR_INTERNAL : 0;
  }
  *uuid = *wanted;
  ar_slice known;
  const int result = archive_slice_query_by_uuid(ar, wanted, &known);
  if (result == 0) return refuse(ar, "create slice", "its uuid is in use", AR_ERR_EXISTS);
  return result == AR_ERR_NOT_FOUND ? 0 : result;
}

int open_slice(archive* ar, const ar_slice& slice) {
  ar_transaction transaction(ar);
  ar->items->set_changes_barred(true);
  int result = ar->slices->open(slice);
  if (result == 0 && slice.type == AR_SLICE_DIFFERENTIAL) result = ar_slice_start_differential(ar);
  ar->items->set_changes_barred(false);
  return transaction.finish(result);
}

// Behind all that running merges have written.
int start_volume(archive* ar) {
  ar_io* io = ar->io.get();
  if (!ar_io_is_multivolume(io) || ar_io_is_object_storage(io)) return 0;
  const std::lock_guard writing(ar->space->write_mutex);
  const int result = ar_space_cover_reserved_tail(ar);
  return result < 0 ? result : vol_start(io);
}

// Runs `change` as the only one of its kind, once the archive admits writes.
template <class Change>
int change_slices(archive* ar, Change change) {
  const std::lock_guard lock(ar->slices->mutex);
  const int result = archive_check_write_allowed(ar);
  return result < 0 ? result : change();
}

int start_chain_locked(archive* ar, uint8_t type) {
  constexpr const char* kAction = "start chain";
  if (type == AR_SLICE_INCREMENTAL) return refuse(ar, kAction, "an incremental starts none");
  ar_slice base;
  int result = find_base(ar, kAction, type, &base);
  if (result == 0) result = commit(ar, "start_chain", 0);
  if (result < 0) return result;

  ar_transaction transaction(ar);
  if (result = start_volume(ar); result < 0) return transaction.finish(result);
  ar_space_start_chain(ar);
  if (type == AR_SLICE_FULL) {
    ar->slices->start_full_chain();
  } else {
    ar->slices->start_differential_chain(base);
  }
  return transaction.finish(0);
}

}  // namespace

int ar_slice_create_locked(archive* ar, uint8_t type, uint8_t user_type, uint32_t features,
                           const ar_uuid* uuid, const uint64_t* time_ms) {
  constexpr const char* kAction = "create slice";
  ar_slice base;
  if (const int result = find_base(ar, kAction, type, &base); result < 0) return result;
  if (ar->slices->next_id() == AR_LATEST_SLICE) {
    return refuse(ar, kAction, "no slice id is left", AR_ERR_OUT_OF_RANGE);
  }
  ar_slice slice{.base_id = base.id,
                 .type = type,
                 .user_type = user_type,
                 .features = features,
                 .ctime = time_ms != nullptr ? *time_ms : ar_get_real_time_ms(ar)};
  int result = choose_uuid(ar, uuid, &slice.uuid);
  if (result == 0) result = commit(ar, "new", 0);
  if (result == 0) result = open_slice(ar, slice);
  if (result < 0) return result;
  kiv_log(KIV_LOG_INFO, "ar#%u: created slice %u type=%u uuid=%s", ar->io->id,
          ar->slices->current().id, type, hex_encode(slice.uuid).c_str());
  return 0;
}

int ar_slice_finish_locked(archive* ar, const uint64_t* time_ms) {
  if (!archive_slice_unfinished(ar)) {
    return refuse(ar, "finish slice", "none is being written", AR_ERR_NOT_CURRENT_SLICE);
  }
  const ar_commit_locks locks(ar);
  archive_flush_items(ar, true);
  int result = archive_get_write_error(ar);
  if (result == 0)
    result = ar->slices->finish(time_ms != nullptr ? *time_ms : ar_get_real_time_ms(ar));
  if (result < 0) return ar->transactions->record(result);
  ar->transactions->mark_dirty();
  kiv_log(KIV_LOG_INFO, "ar#%u: finished slice %u", ar->io->id, ar->slices->last().id);
  return 0;
}

int archive_slice_create_ex(archive* ar, uint8_t type, uint8_t user_type, uint32_t features,
                            const ar_uuid* uuid, const uint64_t* time_ms) {
  return change_slices(
      ar, [&] { return ar_slice_create_locked(ar, type, user_type, features, uuid, time_ms); });
}

int archive_slice_create(archive* ar, uint8_t type) {
  return archive_slice_create_ex(ar, type, 0, 0, nullptr, nullptr);
}

int archive_slice_finish_ex(archive* ar, const uint64_t* time_ms) {
  return change_slices(ar, [&] { return ar_slice_finish_locked(ar, time_ms); });
}

int archive_slice_finish(archive* ar) { return archive_slice_finish_ex(ar, nullptr); }

int archive_slice_start_chain(archive* ar, uint8_t type) {
  return change_slices(ar, [&] { return start_chain_locked(ar, type); });
}
