// The files of volumes.h: opening, closing and deleting.

#include <algorithm>
#include <array>
#include <mutex>
#include <optional>
#include <shared_mutex>
#include <utility>

#include "libkiv_io/log.h"
#include "libvornik/engine/idle_files.h"
#include "libvornik/engine/storage.h"
#include "libvornik/engine/volume_identity.h"
#include "libvornik/engine/volumes.h"
#include "libvornik/engine/writes.h"

namespace {

// `number` is a volume's index, or the number of an object's first page.
std::string file_name(const ar_io* io, uint64_t number) {
  return ar_io_is_object_storage(io) ? vol_add_murel_index(io->name, number)
                                     : add_index(io->name, static_cast<uint32_t>(number));
}

uint32_t open_flags(const ar_io* io, bool write) {
  if (io->mode == AR_MODE_READONLY) return KIV_O_RDONLY;
  if (ar_io_is_object_storage(io)) {
    return write ? KIV_O_WRONLY | KIV_O_CREAT | KIV_O_TRUNC : KIV_O_RDONLY;
  }
  return write ? KIV_O_RDWR | KIV_O_CREAT : KIV_O_RDWR;
}

int refuse_taken_name(const ar_io* io, const std::string& path, ar_error* error) {
  kiv_log(KIV_LOG_ERROR,
          "io#%u: can't start a new volume: \"%s\" exists and does not belong to the archive",
          io->id, path.c_str());
  ar_error details = {.code = -KIV_ERR_EXISTS,
                      .kind = AR_ERROR_KIND_KIV,
                      .message = "The next volume's name is taken by another file",
                      .path = path,
                      .operation = "vol_open"};
  ar_error_test_and_set(error, &details);
  return AR_ERR_EXISTS;
}

// What a new volume begins with until its own first page is written. Once this is on the disk, the
// file can be told from somebody else's, whatever a power cut leaves behind it: zeros, or what the
// disk has held there before.
constexpr std::array<uint8_t, AR_PAGE_SIZE> kFirstPage{AR_PAGE_MAGIC, AR_PAGE_DATA};

// Taking over an empty file harms nobody, and this page may be left of our own last try.
int check_empty(const ar_io* io, ar_io_file* file, ar_error* error) {
  std::array<uint8_t, AR_PAGE_SIZE + 1> found;
  const int count = file->ops.pread(file, found.data(), found.size(), 0, error);
  if (count < 0) return ar_slot_error(count);
  const bool is_ours = count <= static_cast<int>(AR_PAGE_SIZE) &&
                       std::equal(found.begin(), found.begin() + count, kFirstPage.begin());
  return is_ours ? 0 : refuse_taken_name(io, file->path, error);
}

// A file that was prepared for us may be readable for all. A later volume is for whom the first one
// is for: a group that shares the archive has set that one's mode.
int set_access_if_empty(ar_io* io, const ar_vol& vol, ar_io_file* file, ar_error* error) {
  if (!file->ops.set_access) return 0;
  uint64_t size = 0;
  int result = file->ops.get_file_size(file, &size, error);
  ar_io_file* first = vol.index != 0 ? vol_first(io)->file : nullptr;
  if (result >= 0 && size == 0) result = file->ops.set_access(file, first, error);
  return ar_slot_error(result);
}

int write_first_page(ar_io_file* file, ar_error* error) {
  const int count = file->ops.pwrite(file, 0, kFirstPage.data(), kFirstPage.size(), 0, error);
  if (count >= 0 && count != static_cast<int>(kFirstPage.size())) return AR_ERR_NO_SPACE;
  return ar_slot_error(count < 0 || file->ops.sync == nullptr ? count
                                                              : file->ops.sync(file, 0, error));
}

int open_and_lock(ar_io* io, ar_vol* vol, bool write, ar_error* error) {
  KIV_ASSERT(io->dir != nullptr && !(write && io->mode == AR_MODE_READONLY));
  const bool is_object = ar_io_is_object_storage(io);
  const std::string name = file_name(io, is_object ? vol->start / AR_PAGE_SIZE : vol->index);
  const bool makes = write && !vol->closed;
  ar_io_file* file = nullptr;
  ar_error details;
  // Its writer may have been killed before he could share it with us.
  if (vol->is_new && vol_is_left_empty(io, vol->index)) {
    io->dir->ops.unlink_file(io->dir, name, nullptr);
  }
  const int opened = ar_idle_files_make_room(&details, [&](ar_error* latest) {
    return io->dir->ops.open_file(io->dir, name, open_flags(io, makes), &file, latest);
  });
  if (makes) io->write.names_changed = true;
  if (opened == -KIV_ERR_IS_DIR && vol->is_new) {
    return refuse_taken_name(io, ar_io_path_of(io, name), error);
  }
  ar_error_test_and_set(error, &details);
  if (opened < 0) {
    kiv_log(KIV_LOG_ERROR, "io#%u: failed to open \"%s\" (kiv_err=%d)", io->id,
            ar_io_path_of(io, name).c_str(), opened);
    return ar_slot_error(opened);
  }

  ar_io_file_set_log_tag(file, "io#%u", io->id);
  // At once, since the writer may be killed: from its first byte on, the next one has to read it.
  int rc = makes ? set_access_if_empty(io, *vol, file, error) : 0;
  if (rc == 0 && !is_object) {
    rc = ar_io_lock_file(io, file, ar_mode_to_lock(io->mode), KIV_LOG_ERROR, error);
    if (rc == 0) rc = vol_check_opened(io, *vol, file, error);
  }
  const bool writes = io->mode != AR_MODE_READONLY;
  if (rc == 0 && vol->is_new && writes) rc = check_empty(io, file, error);
  if (rc == 0 && vol->is_new && makes) rc = write_first_page(file, error);
  if (rc != 0) {
    file->ops.close(file, nullptr);
    return rc;
  }
  if (file->ops.get_max_size != nullptr) {
    io->max_file_size = std::min(io->max_file_size, file->ops.get_max_size(file));
  }
  vol->file = file;
  vol->checked_version = 0;
  vol->is_new = false;
  vol->closed.reset();
  return 0;
}

int open_once(ar_io* io, ar_vol* vol, bool write, ar_error* error) {
  const std::lock_guard opening(vol->mutex);
  if (int rc = ar_io_is_canceled(io)) return rc;
  if (vol->file != nullptr) return 0;
  ar_idle_files_trim();
  return open_and_lock(io, vol, write, error);
}

// Each name is durable before the next file is made, so that a crash leaves no gap among them.
// Whatever lies behind a gap is then not ours. And once the archive was deleted or replaced,
// further volumes would only be in the way of the next one.
int make_files_up_to(ar_io* io, const ar_vol* last, ar_error* error) {
  const std::lock_guard making(io->write.making);
  ar_vol& first = *vol_first(io);
  if (first.file != nullptr) {
    if (int rc = vol_check_place(io, first, error)) return rc;
  }
  for (auto& [start, vol] : io->volumes) {
    if (start > last->start) break;
    if (!vol.is_new) continue;
    if (io->write.names_changed) {
      if (int rc = ar_io_sync_dir(io, error)) return rc;
    }
    if (int rc = open_once(io, &vol, true, error)) return rc;
    ar_idle_files_add(vol);
  }
  return 0;
}

int remove_objects(ar_io* io) {
  kiv_log(KIV_LOG_INFO, "io#%u: deleting murel archive \"%s\"", io->id, io->path.c_str());
  const auto remove = [io] { return io->dir->ops.rmdir(io->dir, io->name, 1, &io->error); };
  int result = remove();
  if (result == -KIV_ERR_NOT_EMPTY && io->lock_file != nullptr) {
    ar_io_close_lock_file(io);
    result = remove();
  }
  if (result < 0 && result != -KIV_ERR_NOT_FOUND) {
    kiv_log(KIV_LOG_ERROR, "io#%u: failed to rmdir \"%s\" (kiv_err=%d)", io->id, io->path.c_str(),
            result);
  }
  return ar_slot_error(result);
}

}  // namespace

ar_vol_use::ar_vol_use(ar_io* io, ar_vol* vol, bool write, ar_error* error) : vol_(*vol) {
  ++vol->users;
  ar_idle_files_remove(*vol);
  if (vol->file != nullptr) {
    result_ = ar_io_is_canceled(io);
    return;
  }
  result_ = write && vol->is_new ? make_files_up_to(io, vol, error) : 0;
  if (result_ == 0) result_ = open_once(io, vol, write, error);
}

ar_vol_use::~ar_vol_use() {
  --vol_.users;
  ar_idle_files_add(vol_);
}

int vol_open(ar_io* io, ar_vol* vol, bool write, ar_error* error) {
  const ar_vol_use use(io, vol, write, error);
  if (use.result() == 0) vol->keeps_open = true;
  return use.result();
}

int vol_close(ar_vol* vol, ar_error* error) {
  const std::lock_guard closing(vol->mutex);
  ar_idle_files_remove(*vol);
  vol->keeps_open = false;
  vol->closed.reset();
  ar_io_file* file = std::exchange(vol->file, nullptr);
  return file != nullptr ? ar_slot_error(file->ops.close(file, error)) : 0;
}

void vol_close_all(ar_io* io) {
  for (auto& [start, vol] : io->volumes) vol_close(&vol, nullptr);
}

int vol_free_all(ar_io* io) {
  int result = 0;
  while (!io->volumes.empty()) {
    ar_vol* last = vol_last(io);
    if (int rc = vol_close(last, &io->error)) result = rc;
    io->volumes.erase(last->start);
  }
  return result;
}

void vol_put(ar_io* io, std::unique_ptr<ar_vol> object) {
  ar_error details;
  const int rc = vol_close(object.get(), &details);
  if (rc == 0) return;
  kiv_log(KIV_LOG_ERROR, "close volume %u opened for %s failed with error %d", object->index,
          object->written ? "write" : "read", rc);
  if (!object->written || io->write.error != 0) return;
  io->write.error = rc;
  ar_error_test_and_set(&io->error, &details);
}

int vol_start(ar_io* io) {
  if (!ar_io_is_multivolume(io)) return 0;
  const ar_vol* last = vol_last(io);
  if (last->start >= io->allocated_size) return 0;
  ar_vol* vol = vol_create(io, last->index + 1, io->allocated_size);
  const std::shared_lock using_files(io->io_lock);
  return vol_open(io, vol, true, &io->error);
}

int vol_unlink_force(ar_io* io, uint64_t number, ar_error* error) {
  KIV_ASSERT(io->dir != nullptr);
  const std::string name = file_name(io, number);
  const std::string path = ar_io_path_of(io, name);
  kiv_log(KIV_LOG_INFO, "io#%u: deleting volume \"%s\"", io->id, path.c_str());
  const int result = io->dir->ops.unlink_file(io->dir, name, error);
  // A volume that came back after a power cut would bring an old end of the archive with it.
  if (result >= 0) return ar_io_sync_dir(io, error);
  if (result != -KIV_ERR_NOT_FOUND) {
    kiv_log(KIV_LOG_ERROR, "io#%u: failed to unlink \"%s\" (kiv_err=%d)", io->id, path.c_str(),
            result);
  }
  return ar_slot_error(result);
}

int vol_unlink(ar_io* io, uint64_t number, ar_error* error) {
  if (int rc = ar_io_is_canceled(io)) return rc;
  return vol_unlink_force(io, number, error);
}

int vol_unlink_own(ar_io* io) {
  int result = 0;
  for (auto each = io->volumes.rbegin(); each != io->volumes.rend(); ++each) {
    ar_vol& vol = each->second;
    if (vol.is_new || vol_is_in_place(io, vol, &io->error) != 1) continue;
    const int rc = vol_unlink_force(io, vol.index, &io->error);
    if (result == 0 && rc != AR_ERR_FILE_NOT_FOUND) result = rc;
  }
  return result;
}

int vol_unlink_all(ar_io* io) {
  ar_io_forget_pages(io);
  if (ar_io_is_object_storage(io)) return remove_objects(io);

  std::vector<uint32_t> found;
  if (int rc = vol_enum(io, &found, &io->error)) return rc;
  if (found.empty()) return vol_unlink_force(io, 0, &io->error);

  if (found.back() == 0) {
    const int made = vol_is_made(io, 0, &io->error);
    if (made <= 0) return made < 0 ? made : AR_ERR_CORRUPTED;
  }

  int result = AR_ERR_NOT_FOUND;
  for (const uint32_t index : found) {
    const int made = vol_is_made(io, index, &io->error);
    if (made < 0) return made;
    if (made == 0) continue;
    ar_error details;
    const int rc = vol_unlink_force(io, index, &details);
    if (rc == AR_ERR_FILE_NOT_FOUND) continue;
    ar_error_test_and_set(&io->error, &details);
    if (rc != 0) return rc;
    result = 0;
  }
  return result;
}
