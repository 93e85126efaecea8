#include "libvornik/archive/session/recovery.h"

#include <algorithm>
#include <cinttypes>
#include <utility>
#include <vector>

#include "libkiv_io/format.h"
#include "libkiv_io/log.h"
#include "libvornik/archive/session/giving_back.h"
#include "libvornik/archive/session/header_writer.h"
#include "libvornik/archive/session/scan.h"
#include "libvornik/archive/slices/slices.h"
#include "libvornik/archive/space/space.h"
#include "libvornik/archive/state/maps.h"
#include "libvornik/archive/state/position.h"
#include "libvornik/archive/state/settings.h"
#include "libvornik/base/big_endian.h"
#include "libvornik/engine/volumes.h"
#include "libvornik/engine/writes.h"
#include "libvornik/maps/notary_map.h"
#include "libvornik/maps/unused_map.h"

namespace {

void set_size(ar_io* io, uint64_t size) { io->file_size = io->allocated_size = size; }

void log_tail(const ar_io* io, const char* before, uint64_t start, uint64_t end,
              const char* after) {
  kiv_log(KIV_LOG_INFO, "ar#%u: archive file %sunused tail %" PRIu64 "-%" PRIu64 "%s", io->id,
          before, start, end, after);
}

// All that the commit page names was synced before it was written; the page itself, and the making
// and unlinking of volumes, may still be in the host's cache only.
int sync_last_commit(ar_io* io) {
  if (ar_io_is_object_storage(io)) return 0;
  vol_last(io)->written = true;
  if (const int result = ar_io_write_sync(io)) return result;
  return ar_io_sync_dir(io, &io->error);
}

// A writer makes its volumes one after the other. What stands behind a gap is somebody else's.
int find_left_overs(ar_io* io, std::span<const uint32_t> volumes, std::vector<uint32_t>& found) {
  uint32_t next = vol_last(io)->index + 1;
  for (; std::find(volumes.begin(), volumes.end(), next) != volumes.end(); ++next) {
    const int made = vol_is_made(io, next, &io->error);
    if (made <= 0) return made;
    found.push_back(next);
  }
  return 0;
}

// From the last one down. Those that are gone leave the list.
int remove_left_overs(ar_io* io, std::vector<uint32_t>& left_overs, ar_error* error) {
  for (; !left_overs.empty(); left_overs.pop_back()) {
    ar_error details;
    const int result = vol_unlink(io, left_overs.back(), &details);
    if (result != 0 && result != AR_ERR_FILE_NOT_FOUND) {
      ar_error_test_and_set(error, &details);
      return result;
    }
  }
  return 0;
}

// Lets the archive go on in a new volume, and all that is here stay as it is.
int go_on_behind(ar_io* io, std::span<const uint32_t> left_overs) {
  const auto whole_pages = [](uint64_t size) {
    return (size + AR_PAGE_SIZE - 1) / AR_PAGE_SIZE * AR_PAGE_SIZE;
  };
  uint64_t end = whole_pages(io->allocated_size);
  const uint32_t next = (left_overs.empty() ? vol_last(io)->index : left_overs.back()) + 1;
  for (const uint32_t index : left_overs) {
    ar_vol_probe probe(io, index);
    uint64_t size = 0;
    int result = vol_open(io, &probe.vol(), false, &io->error);
    if (result == 0) result = ar_vol_size(probe.vol(), &size, &io->error);
    if (result != 0) return result;
    if (size != 0) vol_alloc(io, index, end);
    end += whole_pages(size);
  }
  kiv_log(KIV_LOG_INFO, "ar#%u: R/O: the archive goes on in volume %u", io->id, next);
  set_size(io, end);
  vol_create(io, next, end);
  return 0;
}

// AR_ERR_NOT_SUPPORTED also while there is a reader, who may be searching the tail.
int truncate_tail(ar_io* io, uint64_t size, ar_error* error) {
  if (ar_io_lock(io, AR_LOCK_EXCLUSIVE, nullptr) != 0) return AR_ERR_NOT_SUPPORTED;
  ar_error details;
  const int truncated = ar_io_trunc(io, size, &details);
  if (truncated != AR_ERR_NOT_SUPPORTED) ar_error_test_and_set(error, &details);
  const int locked = ar_io_lock(io, AR_LOCK_WRITE, &io->error);
  return locked == 0 || (truncated != 0 && truncated != AR_ERR_NOT_SUPPORTED) ? truncated : locked;
}

int align_file_to_pg(ar_io* io) {
  const uint64_t size = io->allocated_size;
  const uint32_t gap = -size % AR_PAGE_SIZE;
  if (gap == 0) return 0;
  kiv_log(KIV_LOG_INFO,
          "ar#%u: archive file size (%" PRIu64
          ") is not aligned to page size (%u). Grow it to %" PRIu64,
          io->id, size, AR_PAGE_SIZE, size + gap);
  if (io->mode == AR_MODE_APPEND) {
    static constexpr std::array<uint8_t, AR_PAGE_SIZE> kZeros{};
    ar_vol* last = vol_last(io);
    // A reopen during the sync may have closed it.
    if (const int result = vol_open(io, last, false, &io->error)) return result;
    last->written = true;
    const int count = last->file->ops.pwrite(last->file, AR_SPACE_META, kZeros.data(), gap,
                                             size - last->start, &io->error);
    if (count < 0) return ar_kiv_error(-count);
    if (static_cast<uint32_t>(count) != gap) return AR_ERR_NO_SPACE;
  }
  set_size(io, size + gap);
  return 0;
}

bool punch(ar_io* io, const ar_io_range& part) {
  const int result = ar_io_punch_hole(io, part.length, part.offset, nullptr);
  const std::string outcome = result == 0
                                  ? " has been punched"
                                  : kiv_format(" stays, err=%d (%s)", result, ar_strerror(result));
  log_tail(io, "", part.offset, part.offset + part.length, outcome.c_str());
  return result == 0;
}

// Gives back the room of a tail that cannot be cut off: an account that it has filled would stay
// full. The newest checkpoint remains, without which the next open would read all of the tail.
// `holes` are the parts that were punched: the storage may refuse, such as while there is a reader.
void punch_tail(ar_io* io, uint64_t start, uint64_t newest_ci, std::vector<ar_io_range>& holes) {
  std::vector<ar_io_range> parts;
  if (newest_ci >= start) {
    parts.push_back({start, newest_ci - start});
    start = newest_ci + AR_PAGE_SIZE;
  }
  parts.push_back({start, io->allocated_size - start});
  for (const ar_io_range& part : parts) {
    if (part.length != 0 && punch(io, part)) holes.push_back(part);
  }
}

// Afterwards the archive ends at `end` or, if the tail has to stay, at a page border behind it.
int garbage_tail_discard(ar_io* io, uint64_t end, const ar_found_header& header,
                         std::vector<ar_io_range>& holes, ar_error* error) {
  const uint64_t size = io->allocated_size;
  if (size <= end) return 0;
  log_tail(io, "has ", end, size, "");
  // Without volumes the one file only grows. To ask for the exclusive lock would end all reading.
  if (!ar_io_is_multivolume(io)) {
    if (!header.is_chosen) punch_tail(io, end, header.newest_ci, holes);
    return align_file_to_pg(io);
  }
  const int result = truncate_tail(io, end, error);
  if (result != 0) return result == AR_ERR_NOT_SUPPORTED ? align_file_to_pg(io) : result;
  log_tail(io, "", end, size, " has been truncated");
  // If the tail held later commits, a power cut must not bring them back half overwritten.
  return ar_io_write_sync(io);
}

// Gives up what lies behind the commit. What is write-protected stays.
int give_up_the_rest(archive* ar, uint64_t end, const ar_found_header& header,
                     std::vector<ar_io_range>& holes) {
  ar_io* io = ar->io.get();
  std::vector<uint32_t> left_overs;
  if (const int result = find_left_overs(io, header.volumes, left_overs)) return result;
  ar_error details;
  int result = remove_left_overs(io, left_overs, &details);
  if (result == 0) result = garbage_tail_discard(io, end, header, holes, &details);
  if (result == AR_ERR_ACCESS && could_be_write_protected(io)) return go_on_behind(io, left_overs);
  if (result != 0) ar_error_test_and_set(&io->error, &details);
  return result;
}

// Enters what lies between the archive's end and `end`: the holes as deallocated, the rest as
// unused.
int cover_tail(archive* ar, uint64_t end, std::span<const ar_io_range> holes) {
  for (const ar_io_range& hole : holes) {
    const uint64_t hole_end = (hole.offset + hole.length) / AR_PAGE_SIZE * AR_PAGE_SIZE;
    if (const int result = ar_space_cover_tail(ar, hole.offset)) return result;
    if (const int result = ar_space_cover_tail(ar, hole_end, true)) return result;
  }
  return ar_space_cover_tail(ar, end);
}

// A volume of the later commits may come back one day. What it names has been written over by then,
// and must not look like what it was: no merge and no segment gets a number of theirs. Another
// return to the same commit has a session of its own, and so other numbers.
void leave_numbers_to_later_commits(archive* ar) {
  constexpr uint32_t kLeast = 1 << 24;
  const uint32_t distance = kLeast + load_be32(ar->position->session.data()) % kLeast;
  for (lsm* map : ar->maps->all()) map->seq += distance;
  ar->slices->skip_segment_ids(distance);
}

}  // namespace

int ar_recover(archive* ar, uint64_t fsize, const ar_found_header& header) {
  ar_io* io = ar->io.get();
  if (ar_io_is_object_storage(io)) set_size(io, fsize);
  const uint64_t commit_end = std::max(fsize, header.commit_end);
  if (ar_is_readonly(ar)) {
    if (io->allocated_size > commit_end) {
      log_tail(io, "has ", commit_end, io->allocated_size, "");
    }
    set_size(io, fsize);
    return ar_space_cover_tail(ar, commit_end);
  }

  if (header.is_chosen) leave_numbers_to_later_commits(ar);
  if (const int result = sync_last_commit(io)) return result;
  ar_remove_left_over_objects(ar);
  std::vector<ar_io_range> holes;
  if (const int result = give_up_the_rest(ar, commit_end, header, holes)) return result;

  ar_advance_commit_seq(ar);
  ++ar->position->ci_seq;
  if (io->mode == AR_MODE_REWRITE) {
    if (const int result = ar_advance_reuse_seq(ar)) return result;
  }

  const uint64_t end = std::exchange(io->allocated_size, fsize);
  if (end > commit_end) log_tail(io, "", commit_end, end, " has been marked as unused");
  return cover_tail(ar, end, holes);
}

int ar_give_up_first_commit(archive* ar) {
  ar_io* io = ar->io.get();
  // Its header would tell another uuid to whoever looks at the beginning of the file. It goes last:
  // without it, nobody could tell what the rest is.
  const uint64_t size = io->allocated_size;
  const uint64_t first_page = std::min<uint64_t>(size, AR_PAGE_SIZE);
  int result = ar_io_punch_hole(io, size - first_page, first_page, &io->error);
  if (result == 0) result = ar_io_punch_hole(io, first_page, 0, &io->error);
  if (result == 0) result = align_file_to_pg(io);
  if (result != 0) return result;
  return ar_space_cover_tail(ar, std::exchange(io->allocated_size, 0), true);
}
