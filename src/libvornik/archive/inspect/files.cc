// Archives as files in a directory: the listing, deletion and resparse of inspect.h.
#include <strings.h>

#include <mutex>

#include "libkiv_io/error.h"
#include "libkiv_io/log.h"
#include "libvornik/archive/space/hole_batch.h"
#include "libvornik/archive/space/space.h"
#include "libvornik/archive/state/maps.h"
#include "libvornik/archive/state/settings.h"
#include "libvornik/engine/volumes.h"
#include "libvornik/inspect.h"
#include "libvornik/maps/unused_iterator.h"

namespace {

bool is_archive(const ar_io_dir& dir, std::string_view name) {
  const bool has_volumes =
      (dir.features & (AR_IO_MULTIVOLUME | AR_IO_OBJECT_STORAGE)) == AR_IO_MULTIVOLUME;
  return archive_check_file_ext(name) && (!has_volumes || vol_get_index(name) == 0);
}

// Goes on from what the directory has just given, until that is an archive.
int skip_to_archive(const char* function, ar_io_dir* dir, int found, kiv_dirent* entry,
                    ar_error* error) {
  while (found > 0 && !is_archive(*dir, entry->name)) found = dir->ops.find_next(dir, entry, error);
  if (found >= 0) return found > 0 ? 1 : 0;
  const int code = ar_kiv_error(-found);
  kiv_log(KIV_LOG_ERROR, "%s(%s) failed: err=%d (kiv_err=%d %s)", function, dir->path.c_str(), code,
          found, kiv_strerror(static_cast<kiv_err>(-found)));
  return code;
}

// Where an open file could be unlinked, nothing but the lock protects those who use it. So there is
// no deletion without one, and AR_ERR_FILE_NOT_FOUND if there is nothing to lock.
int lock_for_deletion(ar_io* io) {
  std::vector<uint32_t> volumes;
  if (const int result = vol_enum_to_lock(io, &volumes, &io->error)) return result;
  if (ar_io_is_multivolume(io) && volumes.empty()) return AR_ERR_FILE_NOT_FOUND;
  if ((io->features & AR_IO_UNLINK_WHILE_OPEN) == 0) return 0;

  // If only later volumes are left, the first is made anew, as a writer does.
  const bool make_first = !volumes.empty() && volumes.back() != 0;
  const int result = ar_io_is_object_storage(io)
                         ? ar_io_open_lock_file(io, false, &io->error)
                         : vol_open(io, vol_first(io), make_first, &io->error);
  return result == 0 ? ar_io_lock(io, AR_LOCK_EXCLUSIVE, &io->error) : result;
}

// A running merge may have written to a range that the map still shows as deallocated.
int add_unreserved(const ar_space& space, ar_page_range pages, ar_hole_batch& holes) {
  for (const ar_page_range& part : space.unreserved(pages)) {
    const int result = holes.add(part.start * AR_PAGE_SIZE, (part.end - part.start) * AR_PAGE_SIZE);
    if (result < 0) return result;
  }
  return 0;
}

}  // namespace

bool archive_check_file_ext(std::string_view name) {
  constexpr std::string_view kExtension = ".qmrf";
  return name.size() >= kExtension.size() && strncasecmp(&name[name.size() - kExtension.size()],
                                                         kExtension.data(), kExtension.size()) == 0;
}

int archive_find_first(ar_io_dir* dir, kiv_dirent** entry, ar_error* error) {
  *entry = nullptr;
  const int first = dir->ops.find_first(dir, 0, entry, error);
  const int result = skip_to_archive(__func__, dir, first, *entry, error);
  if (result < 0 && first >= 0) dir->ops.find_close(dir, std::exchange(*entry, nullptr));
  return result;
}

int archive_find_next(ar_io_dir* dir, kiv_dirent* entry, ar_error* error) {
  return skip_to_archive(__func__, dir, dir->ops.find_next(dir, entry, error), entry, error);
}

int archive_delete(ar_io_dir* dir, const std::string& name, ar_error* error) {
  ar_io io;
  ar_io_set_dir(&io, dir, name, AR_MODE_APPEND);
  kiv_log(KIV_LOG_INFO, "ar#%u: deleting archive path=\"%s\"", io.id, io.path.c_str());
  int result = vol_check_name(&io, name, &io.error);
  if (result == 0) result = lock_for_deletion(&io);
  if (result == 0) result = vol_unlink_all(&io);
  if (result == AR_ERR_FILE_NOT_FOUND || result == AR_ERR_NOT_FOUND) {
    result = 0;
    ar_error_fini(&io.error);
  }
  if (result < 0) {
    kiv_log(KIV_LOG_ERROR, "ar#%u: failed to delete archive path=\"%s\", err=%d (%s)", io.id,
            io.path.c_str(), result, ar_strerror(result));
  }
  const int closed = ar_io_fini(&io, error);
  return result < 0 ? result : closed;
}

int archive_resparse(archive* ar) {
  if (ar_io_is_object_storage(ar->io.get())) {
    kiv_log(KIV_LOG_ERROR, "ar#%u: can't resparse object storage", ar->io->id);
    return AR_ERR_INVALID_PARAMS;
  }
  // What a reader knows as deallocated, a writer may have used since.
  if (ar_is_readonly(ar)) return AR_ERR_READ_ONLY;

  const std::lock_guard allocator(ar->space->mutex);
  ar_hole_batch holes(*ar->io);
  lsm_umap_iter unused(ar->maps->unused);
  int result = lsm_umap_lookup_ge(&unused, 0);
  for (; result > 0; result = lsm_umap_lookup_next(&unused)) {
    const umap_ext& extent = unused.piece;
    if (!extent.deallocated) continue;
    if (result = add_unreserved(*ar->space, {extent.offset, extent.end()}, holes); result < 0)
      break;
  }
  return result < 0 ? result : holes.punch();
}
