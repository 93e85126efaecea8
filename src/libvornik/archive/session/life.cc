#include "libvornik/archive/session/life.h"

#include <cinttypes>
#include <cstdlib>

#include "libkiv_io/bug.h"
#include "libkiv_io/log.h"
#include "libkiv_io/process.h"
#include "libvornik/archive/items/items.h"
#include "libvornik/archive/segments/segments.h"
#include "libvornik/archive/session/autocommit.h"
#include "libvornik/archive/session/commit.h"
#include "libvornik/archive/session/giving_back.h"
#include "libvornik/archive/session/reopen.h"
#include "libvornik/archive/session/reports.h"
#include "libvornik/archive/slices/slices.h"
#include "libvornik/archive/space/space.h"
#include "libvornik/archive/state/keys.h"
#include "libvornik/archive/state/maps.h"
#include "libvornik/archive/state/named_locks.h"
#include "libvornik/archive/state/position.h"
#include "libvornik/archive/state/settings.h"
#include "libvornik/archive/state/statistics.h"
#include "libvornik/archive/state/throttle.h"
#include "libvornik/archive/state/transactions.h"
#include "libvornik/engine/volumes.h"
#include "libvornik/engine/writes.h"
#include "libvornik/maps/unused_map.h"
#include "libvornik/trees/merge.h"
#include "platform/trusted_variable.h"

namespace {

lsm_space_hooks space_hooks(archive* ar) {
  return {
      .alloc_and_write =
          [ar](pagevec& pages) {
            ar->throttle->throttle_tree();
            return ar_space_alloc_and_write(ar, pages, true, AR_SPACE_META);
          },
      .persist =
          [ar](uint64_t page, uint32_t count) {
            return ar_space_persist(ar, {page, page + count});
          },
      .free =
          [ar](uint64_t page, uint32_t count) {
            return ar_space_free(ar, {page, page + count});
          },
      .merge_fini =
          [ar](int result) {
            if (result == 0) ar->transactions->mark_dirty();
            return ar->transactions->record(result);
          },
  };
}

// The unused-space map goes last: the merges of all others write to it, and the allocator reads it.
void finish_maps(archive* ar) {
  lsm* unused = ar->maps->unused;
  for (lsm* map : ar->maps->all()) {
    if (map != unused) lsm_fini(*map);
  }
  lsm_merge_abort(*unused);
  ar_allocator_fini(ar);
  lsm_fini(*unused);
}

// A lock keeps nobody from copying his archive over the file. And where files must be closed to be
// deleted, locks can lapse.
void keep_others_archive(archive* ar) {
  ar_io* io = ar->io.get();
  if (!io->delete_on_close || io->dir == nullptr || ar_io_is_object_storage(io)) return;
  ar_io_write_queue_wait_empty(io);
  if ((io->features & AR_IO_UNLINK_WHILE_OPEN) == 0) vol_close_all(io);
  io->delete_on_close = ar_is_still_without_commit(ar);
}

void count_closed() {
  if (--ar_global_stats().archives != 0) return;
  const ar_open_stats& left = ar_global_stats();
  KIV_ASSERT(left.items == 0 && left.item_bytes == 0 && left.delayed_bytes == 0 &&
             left.segment_bytes == 0);
  ar_throttle::join_flusher();
}

uint32_t stats_mask() {
  const char* value = Platform::TrustedVariable("AR_STATS_DUMP");
  return value != nullptr ? std::strtoul(value, nullptr, 0) : UINT32_MAX;
}

void log_closed(archive* ar, const ar_space_usage& usage, int result) {
  const int level = result == 0 ? KIV_LOG_INFO : KIV_LOG_ERROR;
  archive_stats_dump(level, ar, stats_mask());
  if (!ar_is_readonly(ar)) archive_space_usage_dump(level, ar, usage);
  kiv_log(level, "ar#%u: archive %s", ar->io->id, archive_describe(ar).c_str());
  kiv_log(level, "ar#%u: archive close (user read=%" PRIu64 "MB write=%" PRIu64 "MB) rc=%d (%s)",
          ar->io->id, ar->statistics->user_read >> 20, ar->statistics->user_written >> 20, result,
          ar_strerror(result));
}

}  // namespace

archive::archive()
    : process(kiv_current_process()),
      io(std::make_unique<ar_io>()),
      settings(std::make_unique<ar_settings>()),
      transactions(std::make_unique<ar_transactions>(*io)),
      locks(std::make_unique<ar_named_locks>()),
      position(std::make_unique<ar_position>()),
      maps(in_use, std::make_unique<ar_maps>()),
      throttle(std::make_unique<ar_throttle>(*io, *transactions,
                                             [this] { archive_flush_items(this, false); })),
      statistics(std::make_unique<ar_statistics>(*this)),
      keys(in_use, std::make_unique<ar_keys>(*this)),
      space(std::make_unique<ar_space>(
          *io, *maps.at_any_time(), *transactions,
          [this](uint32_t bytes) { return ar_checkpoint(this, bytes); })),
      slices(in_use, std::make_unique<ar_slices>(*this)),
      segments(std::make_unique<ar_segments>(*this)),
      items(in_use, std::make_unique<ar_items>()),
      autocommit(std::make_unique<ar_autocommit>(*this)) {
  io->write.done = [this] { archive_write_unthrottle(this); };
  io->retry.check = [this] { return __io_reopen(this); };
  io->check_owner = [this](const ar_vol& volume) { return ar_check_owner(this, volume); };
  segments->on_redirect = [this](uint64_t data_id) { ar_item_inc_seq(this, data_id); };
}

archive::~archive() { KIV_ASSERT(!opened && !autocommit->suspended()); }

void ar_report_not_open() {
  kiv_fatal("the archive is not open: after a failed open or a close it can only be freed");
}

archive* archive_alloc() { return new archive; }
void archive_free(archive* ar) { delete ar; }

void ar_begin_use(archive* ar) {
  // Of an engine that has had a storage too much is left for another.
  if (!ar->io->path.empty()) {
    kiv_fatal("an archive is opened twice: also after a failure that needs a new `archive_alloc`");
  }
  ar->in_use = true;
}

void ar_end_use(archive* ar) {
  ar->in_use = false;
  // Nobody would store a setting any more.
  ar->io->mode = AR_MODE_READONLY;
}

void archive_lsm_init(archive* ar) {
  ar->maps->create(ar->io.get(), space_hooks(ar), archive_get_plain_sort(ar),
                   archive_hdr_version(ar) >= 8,
                   [ar](int error) { archive_set_write_error(ar, error); });
  lsm_automerge_suspend(*ar->maps->unused);
  lsm_umap_set_commit_seq(ar->maps->unused, ar->position->commit_seq, ar->position->reuse_seq);
}

int archive_fini(archive* ar, ar_error* error) {
  ar_autocommit_suspend(ar);
  ar->autocommit->stop();
  // A commit that has failed early has left them queued.
  ar->segments->fini();
  ar_compact_fini(ar);
  ar->statistics->stop_timer();
  if (ar->maps->exist()) finish_maps(ar);
  ar->autocommit->stop();  // The last writes may have armed its timer again.
  keep_others_archive(ar);
  const int result = ar_io_fini(ar->io.get(), error);
  ar_autocommit_resume(ar);
  return result;
}

int archive_close(archive* ar, ar_error* error) {
  kiv_log(KIV_LOG_INFO, "ar#%u: archive closing %s", ar->io->id, ar->io->path.c_str());
  if (!ar->opened) ar_report_not_open();
  archive_compact_wait(ar);
  if (ar->items->open_count() != 0) {
    kiv_fatal("an archive is closed while %u of its items are open", ar->items->open_count());
  }
  ar_autocommit_suspend(ar);
  ar->autocommit->stop();
  ar->throttle->leave();

  int result = ar_commit_with_holes(ar, "close", AR_COMMIT_FLUSH);
  ar_space_usage usage;
  archive_get_space_usage(ar, &usage);
  if (result == 0) result = check_space_usage(ar, usage.total);
  const int finished =
      result == AR_ERR_NO_SPACE ? ar_fini_on_full_storage(ar, error) : archive_fini(ar, error);
  if (result == 0) result = finished;

  ar_autocommit_resume(ar);
  ar->opened = false;
  count_closed();
  log_closed(ar, usage, result);
  ar_end_use(ar);
  return result;
}

int archive_cancel(archive* ar) {
  ar_io* io = ar->io.get();
  kiv_log(KIV_LOG_INFO, "ar#%u: archive cancel, write_error=%d io.write_error=%d, opened=%d",
          io->id, ar->transactions->own_write_error(), io->write.error, ar->opened);
  const int earlier = archive_get_write_error(ar);
  // A failure that only the engine knows of stays the one that is reported.
  archive_set_write_error(ar, earlier != 0 ? earlier : AR_ERR_CANCELED);
  if (io->write.error == 0) io->write.error = AR_ERR_CANCELED;
  ar->throttle->wake_all();
  ar_io_cancel(io);
  return earlier;
}
