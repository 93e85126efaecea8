#include "libvornik/engine/volume_mark.h"

#include <algorithm>
#include <shared_mutex>
#include <vector>

#include "libkiv_io/log.h"
#include "libvornik/engine/storage.h"
#include "libvornik/engine/volumes.h"

namespace {

// 1 if it has the mark, 0 if it lacks it, or a failure.
int look_for_mark(ar_io* io, ar_vol* vol) {
  const ar_vol_use use(io, vol, false, nullptr);
  if (use.result() != 0) return use.result();
  const int result = vol_has_mark(vol->file, vol->index, io->file_index->known.uuid, nullptr);
  return result < 0 ? ar_slot_error(result) : result;
}

int write_mark(ar_io* io, ar_vol* vol) {
  const ar_vol_use use(io, vol, false, nullptr);
  if (use.result() != 0) return use.result();
  ar_io_file* file = vol->file;
  const uint64_t end = vol_next(io, vol)->start - vol->start;
  uint64_t size = 0;
  if (const int result = file->ops.get_file_size(file, &size, nullptr); result < 0) {
    return ar_slot_error(result);
  }
  // Behind its end there may be no more than a mark that a power cut has torn.
  if (size < end || size > end + AR_PAGE_SIZE) return AR_ERR_CHANGED;

  const auto mark = vol_make_mark(io->file_index->known.uuid, vol->index, vol->start, end);
  const int count = file->ops.pwrite(file, 0, mark.data(), mark.size(), end, nullptr);
  if (count >= 0 && count != static_cast<int>(mark.size())) return AR_ERR_NO_SPACE;
  return ar_slot_error(count < 0 || file->ops.sync == nullptr ? count
                                                              : file->ops.sync(file, 0, nullptr));
}

}  // namespace

void vol_mark_earlier(ar_io* io, uint64_t commit_offset) {
  if (!ar_io_is_multivolume(io)) return;
  const std::shared_lock using_files(io->io_lock);
  // From the first one up, each durable before the next: so before a marked one all are.
  std::vector<ar_vol*> unmarked;
  for (ar_vol* vol = vol_prev(io, vol_find(io, commit_offset)); vol != nullptr && !vol->mark_tried;
       vol = vol_prev(io, vol)) {
    vol->mark_tried = true;
    const int has_mark = look_for_mark(io, vol);
    if (has_mark > 0) break;
    if (has_mark == 0) unmarked.push_back(vol);
  }
  for (; !unmarked.empty(); unmarked.pop_back()) {
    const int result = write_mark(io, unmarked.back());
    if (result == 0) continue;
    kiv_log(KIV_LOG_WARNING,
            "io#%u: volume %u can't be marked as followed by others: %d (%s). Without the last "
            "volume the archive would open as an older one",
            io->id, unmarked.back()->index, result, ar_strerror(result));
  }
}

int vol_refuse_absent(const ar_io* io, uint32_t index, std::span<const uint32_t> listed,
                      ar_error* error) {
  uint32_t absent = index + 1;
  while (std::find(listed.begin(), listed.end(), absent) != listed.end()) ++absent;
  ar_error details = {.code = -KIV_ERR_NOT_FOUND,
                      .kind = AR_ERROR_KIND_KIV,
                      .message = "The archive goes on in a later volume, which is away",
                      .path = ar_io_path_of(io, add_index(io->name, absent)),
                      .operation = "vol_has_mark"};
  kiv_log(KIV_LOG_ERROR, "io#%u: \"%s\" is missing: %s", io->id, details.path.c_str(),
          details.message.c_str());
  ar_error_test_and_set(error, &details);
  return AR_ERR_FILE_NOT_FOUND;
}
