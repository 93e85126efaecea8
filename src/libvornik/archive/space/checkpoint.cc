#include "libvornik/archive/space/checkpoint.h"

#include <mutex>

#include "libkiv_io/log.h"
#include "libvornik/archive/space/space.h"
#include "libvornik/archive/state/position.h"
#include "libvornik/engine/pagevec.h"
#include "libvornik/engine/volumes.h"

namespace {

// Those that an open needs before it has read the header's table.
std::vector<ar_ci_volume> volumes_of(ar_io* io, const ar_ci& ci) {
  std::vector<ar_ci_volume> volumes;
  if (ar_io_is_object_storage(io)) return volumes;
  const auto add = [&](uint64_t offset, uint64_t length) {
    for (const ar_vol* vol = vol_find(io, offset); vol != nullptr && vol->start < offset + length;
         vol = vol_next(io, vol)) {
      if (volumes.empty() || volumes.back().index != vol->index) {
        volumes.push_back({vol->index, vol->start});
      }
    }
  };
  add(ci.hdr_offs, ci.hdr_length);
  add(ci.commit_offs, AR_PAGE_SIZE);
  add(ci.offs, AR_PAGE_SIZE);
  return volumes;
}

}  // namespace

bool ar_ci_is_to_be_freed(const archive* ar) {
  return ar->position->ci_offs != AR_NO_OFFSET &&
         ar->position->ci_offs != ar->position->first_ci_offs;
}

int ar_ci_preallocate(archive* ar, uint64_t* offset) {
  uint64_t page = 0;
  if (const int result = ar_space_allocate_tail(ar, 1, &page)) return result;
  *offset = page * AR_PAGE_SIZE;
  vol_preallocate(ar->io.get(), *offset + AR_PAGE_SIZE);
  if (!ar_ci_is_to_be_freed(ar)) return 0;
  const uint64_t old_page = ar->position->ci_offs / AR_PAGE_SIZE;
  return ar_space_free(ar, {old_page, old_page + 1});
}

int ar_ci_preallocate_commit(archive* ar, uint64_t* offset) {
  if (const int result = ar_ci_preallocate(ar, offset)) return result;
  ar_io* io = ar->io.get();
  const ar_vol* vol = vol_last(io);
  const uint64_t end_of_copy = *offset + 2 * AR_PAGE_SIZE;
  if (end_of_copy - vol->start > vol_max_size(io) && vol->start != *offset) {
    vol_create(io, vol->index + 1, *offset);
  }
  return 0;
}

int ar_ci_write(archive* ar, ar_ci& ci, uint64_t offset) {
  ar_io* io = ar->io.get();
  ar_position& position = *ar->position;
  ar_flags_set_write_mode(ci.flags, io->mode);
  ci.uuid = position.uuid;
  ci.session = position.session;
  ci.reuse_seq = position.reuse_seq;
  ci.ci_seq = position.ci_seq++;
  ci.offs = offset;
  ci.prev_offs = std::exchange(position.ci_offs, offset);
  ci.first_offs = position.first_ci_offs;
  ci.volumes = volumes_of(io, ci);
  // One entry is kept free for the checkpoints that will repeat a commit page.
  if (ci.volumes.size() + (ci.is_checkpoint() ? 0 : 1) > AR_CI_MAX_VOLUMES) {
    kiv_log(KIV_LOG_ERROR, "ar#%u: header and CI page lie in %zu volumes, which is too many",
            io->id, ci.volumes.size());
    return AR_ERR_SPACE_ALLOC;
  }

  const std::vector<uint8_t> payload = ar_ci_to_disk(ci);
  pagevec page(io);
  if (const int result = pagevec_from_buf(&page, AR_PAGE_CI, payload.data(), payload.size())) {
    return result;
  }
  return pagevec_write(&page, offset, AR_SPACE_META);
}

int ar_ci_write_commit(archive* ar, ar_ci& ci, uint64_t* end) {
  const ar_io* io = ar->io.get();
  const bool has_copy = !ar_io_is_object_storage(io) && io->split_size >= 2 * AR_PAGE_SIZE;
  if (has_copy) ci.flags |= AR_CI_HAS_COPY;
  *end = ci.commit_offs + AR_PAGE_SIZE;
  if (const int result = ar_ci_write(ar, ci, ci.commit_offs)) return result;
  if (!has_copy) return 0;
  ar_ci copy = ci;
  const int result = ar_ci_write(ar, copy, *end);
  *end += AR_PAGE_SIZE;
  ar->position->ci_offs = ci.offs;
  return result;
}

int ar_checkpoint_write(archive* ar) {
  uint64_t offset = 0;
  if (const int result = ar_ci_preallocate(ar, &offset)) return result;
  ar_ci checkpoint = ar->position->committed;
  return ar_ci_write(ar, checkpoint, offset);
}

int ar_checkpoint_write_and_sync(archive* ar) {
  const std::lock_guard lock(ar->space->write_mutex);
  if (const int result = ar_checkpoint_write(ar)) return result;
  return ar_io_write_sync(ar->io.get());
}
