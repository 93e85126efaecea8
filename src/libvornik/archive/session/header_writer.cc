#include "libvornik/archive/session/header_writer.h"

#include <algorithm>
#include <cinttypes>
#include <shared_mutex>
#include <span>

#include "libkiv_io/bug.h"
#include "libkiv_io/log.h"
#include "libvornik/archive/session/autocommit.h"
#include "libvornik/archive/session/commit.h"
#include "libvornik/archive/session/reopen.h"
#include "libvornik/archive/slices/slices.h"
#include "libvornik/archive/space/checkpoint.h"
#include "libvornik/archive/space/space.h"
#include "libvornik/archive/state/keys.h"
#include "libvornik/archive/state/maps.h"
#include "libvornik/archive/state/position.h"
#include "libvornik/archive/state/settings.h"
#include "libvornik/engine/pagevec.h"
#include "libvornik/engine/volume_identity.h"
#include "libvornik/engine/volume_mark.h"
#include "libvornik/engine/volumes.h"
#include "libvornik/maps/notary_map.h"
#include "libvornik/maps/unused_map.h"
#include "libvornik/trees/filters.h"

namespace {

using bytes = std::vector<uint8_t>;

// A header under construction.
struct draft {
  ar_hdr_items views() const {
    ar_hdr_items spans;
    std::copy(items.begin(), items.end(), spans.begin());
    return spans;
  }

  std::array<bytes, AR_HDR_ITEM_COUNT> items;
  ar_ci ci;
};

// Placing the header changes the unused space after its map was saved. These records make up for
// that: the header's own pages may have been unused, and the CI page before is now.
bytes umap2bq(const archive* ar, const ar_ci& ci) {
  if (ar_io_is_object_storage(ar->io.get())) return {};
  const ar_position& position = *ar->position;
  std::vector<umap_ext> records = {{.offset = ci.hdr_offs / AR_PAGE_SIZE,
                                    .length = ci.hdr_length / AR_PAGE_SIZE,
                                    .commit_seq = position.commit_seq,
                                    .deleted = true}};
  if (ar_ci_is_to_be_freed(ar)) {
    records.push_back({.offset = position.ci_offs / AR_PAGE_SIZE,
                       .length = 1,
                       .commit_seq = position.commit_seq});
  }
  return lsm_umap_mem_nodes_save(records);
}

bytes vols2bq(ar_io* io) {
  bytes table;
  for (const ar_vol* vol = vol_first(io); vol != nullptr && vol->start < io->allocated_size;
       vol = vol_next(io, vol)) {
    table.resize(table.size() + AR_VOL_ENTRY_SIZE);
    vol_to_disk(vol, &table[table.size() - AR_VOL_ENTRY_SIZE]);
  }
  return table;
}

// The superblocks, and the filters that go with them.
int lsm2bq(archive* ar, draft& header) {
  const auto maps = ar->maps->all();
  for (std::size_t item = 0; item < maps.size(); ++item) {
    if (const int result = lsm_sb_create(*maps[item], header.items[item])) return result;
  }
  header.items[AR_HDR_GOLOMB] = lsm_golomb_sb_create(*ar->maps->dedup);
  return 0;
}

void save_settings(archive* ar, draft& header) {
  ar_position& position = *ar->position;
  header.items[AR_HDR_META] = meta2bq(ar->settings->meta);
  header.items[AR_HDR_DEDUP] = dedup2bq(ar->settings->hash_window);
  if (position.history) {
    header.items[AR_HDR_HISTORY] =
        murel2bq(*position.history, position.mtime, ar->io->allocated_size);
  }
}

// With room for both unused-space records, and for the volumes that the header itself may add.
uint64_t length_to_reserve(ar_io* io, const draft& header) {
  vol_preallocate(io, io->allocated_size);
  const uint64_t known = hdr_size(header.ci.version, header.views()) +
                         hdr_item_size(get_umap_nodes_ondisk_size(2)) +
                         (io->volumes.size() + 1) * AR_VOL_ENTRY_SIZE;
  for (uint64_t length = 0;;) {
    const uint64_t new_volumes = (length + AR_PAGE_SIZE) / vol_max_size(io) + 1;
    const uint64_t size = known + new_volumes * AR_VOL_ENTRY_SIZE;
    const uint64_t needed = (size + AR_PAGE_PAYLOAD_SIZE - 1) / AR_PAGE_PAYLOAD_SIZE * AR_PAGE_SIZE;
    if (needed == length) return length;
    length = needed;
  }
}

// What a crash leaves of the first commit can be told from a part of somebody's backup only if all
// of it is in one file (format/first_commit.h). So no split size is smaller than that commit.
void keep_first_commit_whole(ar_io* io, uint64_t header_length) {
  if (io->allocated_size != 0) return;
  io->split_size = std::max(io->split_size, header_length + 2 * AR_PAGE_SIZE);
}

int hdr_preallocate(archive* ar, uint64_t length, ar_ci& ci) {
  ar_io* io = ar->io.get();
  const bool objects = ar_io_is_object_storage(io);
  if (length > AR_HDR_MAX_LENGTH || (objects && length + AR_PAGE_SIZE > io->split_size)) {
    kiv_log(KIV_LOG_ERROR, "ar#%u: a header of %" PRIu64 " bytes is too large", io->id, length);
    return AR_ERR_SPACE_ALLOC;
  }
  ci.hdr_length = length;
  if (objects) {
    ci.hdr_offs = 0;
    ci.commit_offs = length;
    return 0;
  }
  uint64_t page = 0;
  if (const int result = ar_space_allocate(ar, length / AR_PAGE_SIZE, AR_SPACE_META, &page))
    return result;
  ci.hdr_offs = page * AR_PAGE_SIZE;
  return ar_ci_preallocate_commit(ar, &ci.commit_offs);
}

ar_hdr_fixed hdr_fix_part_fill(archive* ar, const ar_ci& ci) {
  const lsm_notary_state notary = lsm_notary_map_state_save(ar->maps->notary);
  ar_hdr_fixed fixed{.version = ci.version,
                     .settings = ar->settings->save(),
                     .position = ar->position->save(ar->io->mode),
                     .keys = ar->keys->save(),
                     .space = ar->space->save(),
                     .slices = ar->slices->save(),
                     .sizes = ar->slices->save_sizes(),
                     .notary = {notary.degree, notary.hash_alg, notary.completed, notary.id}};
  fixed.position.ci_offs = ci.commit_offs;
  return fixed;
}

// Gives the stream, filled up to whole pages, and in `ci` its place and that of its commit page.
int archive_hdr_create(archive* ar, bytes& stream, ar_ci& ci) {
  ar_io* io = ar->io.get();
  ar_position& position = *ar->position;
  draft header{.ci = {.version = archive_hdr_version(ar), .commit_seq = position.commit_seq}};
  if (const int result = lsm2bq(ar, header)) return result;
  save_settings(ar, header);

  const uint64_t length = length_to_reserve(io, header);
  keep_first_commit_whole(io, length);
  if (const int result = hdr_preallocate(ar, length, header.ci)) return result;
  ci = header.ci;
  if (position.first_ci_offs == AR_NO_OFFSET || ar_io_is_object_storage(io)) {
    position.first_hdr_offs = ci.hdr_offs;
    position.first_ci_offs = ci.commit_offs;
  }
  header.items[AR_HDR_UNUSED] = umap2bq(ar, ci);
  header.items[AR_HDR_VOLUMES] = vols2bq(io);

  stream = hdr_join(hdr_fix_part_fill(ar, ci), header.views());
  KIV_ASSERT(stream.size() <= ar_hdr_len(ci.hdr_length));
  stream.resize(ar_hdr_len(ci.hdr_length));
  return 0;
}

int hdr_data_write(ar_io* io, std::span<const uint8_t> stream, uint64_t offset) {
  pagevec pages(io);
  int result = pagevec_from_buf(&pages, AR_PAGE_HDR, stream.data(), stream.size());
  if (result == 0) result = pagevec_write(&pages, offset, AR_SPACE_META);
  if (result != 0) {
    kiv_log(KIV_LOG_ERROR,
            "ar#%u: failed to write archive header with size %zu to offs %" PRIu64 "%s (err %d)",
            io->id, stream.size(), offset, vol2str(io, offset).c_str(), result);
    return result;
  }
  kiv_log(KIV_LOG_DEBUG, "ar#%u: hdr to offs=%" PRIu64 "%s, sz=%zu", io->id, offset,
          vol2str(io, offset).c_str(), stream.size());
  return 0;
}

// Of the first header, the page that tells what it is must reach the disk before the others: if
// only those were there after a crash, nobody could tell whose they are.
int write_header(ar_io* io, std::span<const uint8_t> stream, uint64_t offset) {
  if (!io->delete_on_close || ar_io_is_object_storage(io)) {
    return hdr_data_write(io, stream, offset);
  }
  int result = hdr_data_write(io, stream.first(AR_PAGE_PAYLOAD_SIZE), offset);
  if (result == 0) result = ar_io_write_barrier(io);
  if (result != 0 || stream.size() == AR_PAGE_PAYLOAD_SIZE) return result;
  return hdr_data_write(io, stream.subspan(AR_PAGE_PAYLOAD_SIZE), offset + AR_PAGE_SIZE);
}

// What the running merges have reserved is entered before the unused-space map is saved.
int settle_areas(archive* ar) {
  ar_io* io = ar->io.get();
  if (!ar_io_is_object_storage(io)) return ar_space_cover_reserved_tail(ar);
  // Every other object is confirmed before object 0 names it, and is never written again.
  if (const int result = ar_io_write_sync(io)) return result;
  if (const int result = ar_align_to_object_size(ar)) return result;
  io->file_size = io->allocated_size;
  return 0;
}

// What somebody has copied over the file has none of what the new commit is going to name.
bool is_replaced(archive* ar) {
  ar_io* io = ar->io.get();
  const std::shared_lock using_files(io->io_lock);
  return ar_check_owner(ar, *vol_find(io, ar->position->committed.offs)) == AR_ERR_CHANGED;
}

int write_durably(archive* ar, ar_ci& ci, uint64_t* end) {
  ar_io* io = ar->io.get();
  bytes stream;
  if (is_replaced(ar)) return AR_ERR_CHANGED;
  if (const int result = settle_areas(ar)) return result;
  if (const int result = archive_hdr_create(ar, stream, ci)) return result;
  if (const int result = write_header(io, stream, ci.hdr_offs)) return result;
  if (const int result = ar_io_write_barrier(io)) return result;
  // Volumes without the first would show the next open an archive that has lost its data.
  if (const int result = vol_check_names(io, &io->error)) return result;
  if (const int result = ar_ci_write_commit(ar, ci, end)) return result;
  if (const int result = ar_io_write_sync(io)) return result;
  return vol_check_names(io, &io->error);
}

void tell_unused_map(archive* ar) {
  lsm_umap_set_commit_seq(ar->maps->unused, ar->position->commit_seq, ar->position->reuse_seq);
}

}  // namespace

int archive_hdr_write(archive* ar, uint32_t flags) {
  ar_io* io = ar->io.get();
  ar_position& position = *ar->position;
  position.mtime = ar_get_real_time_ms(ar);
  ar_ci ci;
  uint64_t end = 0;
  if (const int result = write_durably(ar, ci, &end)) return result;

  position.committed = std::move(ci);
  position.found_session = position.session;
  io->delete_on_close = false;
  ar->autocommit->committed();
  ar_file_page_index_checkpoint(io->file_index,
                                {position.uuid, position.commit_seq, position.session});
  ar_advance_commit_seq(ar);
  vol_mark_earlier(io, position.committed.offs);
  if (const int result = ar_space_cover_tail(ar, end)) return result;
  const bool reuses = (flags & AR_COMMIT_ADVANCE_REUSE) != 0 || io->mode == AR_MODE_REWRITE;
  return reuses ? ar_advance_reuse_seq(ar) : 0;
}

void ar_advance_commit_seq(archive* ar) {
  ++ar->position->commit_seq;
  tell_unused_map(ar);
}

int ar_advance_reuse_seq(archive* ar) {
  ar_io* io = ar->io.get();
  ar_position& position = *ar->position;
  const uint64_t delay_ms = uint64_t{ar->settings->reuse_delay} * 1000;
  const bool step_is_pending = delay_ms != 0 && position.next_reuse_seq != 0;
  const uint64_t now = ar_get_real_time_ms(ar);
  // Once the clock is right again, it must not be waited for until then.
  position.next_reuse_time = std::min(position.next_reuse_time, now);
  if (step_is_pending && now < position.next_reuse_time + delay_ms) return 0;
  const kiv_co_ctx_scope without_callers_deadline(io->context.get());
  // Whoever opens the archive after this moment reads the last commit or a later one.
  if (ar_io_lock(io, AR_LOCK_EXCLUSIVE, nullptr) != 0) return 0;

  if (delay_ms == 0) {
    position.reuse_seq = position.commit_seq;
    position.next_reuse_seq = position.next_reuse_time = 0;
  } else {
    if (step_is_pending) position.reuse_seq = position.next_reuse_seq;
    position.next_reuse_seq = position.commit_seq;
    position.next_reuse_time = position.mtime;
  }
  tell_unused_map(ar);
  return ar_io_lock(io, AR_LOCK_WRITE, &io->error);
}
