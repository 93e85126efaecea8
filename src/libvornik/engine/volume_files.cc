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
#include "libvornik/engine/strangers_files.h"
#include "libvornik/engine/volume_bytes.h"
#include "libvornik/engine/volumes.h"
#include "libvornik/engine/writes.h"

namespace {

// `number` is a volume's index, or the number of an object's first page.
std::string file_name(const ar_io* io, uint64_t number) {
  return ar_io_is_object_storage(io) ? vol_add_murel_index(io->name, number)
                                     : add_index(io->name, static_cast<uint32_t>(number));
}

uint32_t open_flags(const ar_io* io, bool write) {
  if (ar_io_is_object_storage(io)) {
    return write ? KIV_O_WRONLY | KIV_O_CREAT | KIV_O_TRUNC : KIV_O_RDONLY;
  }
  return write ? KIV_O_RDWR | KIV_O_CREAT : KIV_O_RDWR;
}

// Whether files can be told apart by their numbers while they are open.
bool has_numbers(const ar_io* io) { return (io->features & AR_IO_UNLINK_WHILE_OPEN) != 0; }

bool is_same_file(const kiv_stat& a, const kiv_stat& b) {
  return a.device == b.device && a.inode == b.inode;
}

// Some file systems, such as those of USB sticks, number their files anew while nobody has them
// open. Another user's file with the same size and time is no such one.
bool is_same_or_renumbered(const kiv_stat& own, const kiv_stat& found) {
  return is_same_file(own, found) || (own.size == found.size && own.mtime_us == found.mtime_us &&
                                      own.owner == found.owner);
}

// 1 with what has the name, 0 if nothing has, or a failure.
int find_named(const ar_io* io, const std::string& name, kiv_stat* found, ar_error* error) {
  ar_error details;
  const int result = io->dir->ops.stat(io->dir, name, 0, found, &details);
  if (result >= 0) return 1;
  if (result == -KIV_ERR_NOT_FOUND) return 0;
  ar_error_test_and_set(error, &details);
  return ar_slot_error(result);
}

// Until it was locked, the file could be deleted, and made anew by somebody else.
int check_still_named(const ar_io* io, ar_io_file* file, const std::string& name, ar_error* error) {
  if (!has_numbers(io) || !io->dir->ops.stat || !file->ops.stat) return 0;
  kiv_stat locked, named;
  if (const int result = file->ops.stat(file, &locked, error); result < 0) {
    return ar_slot_error(result);
  }
  const int found = find_named(io, name, &named, error);
  if (found < 0 || (found == 1 && is_same_file(locked, named))) return std::min(found, 0);
  kiv_log(KIV_LOG_ERROR, "io#%u: \"%s\" was deleted while it was being locked", io->id,
          file->path.c_str());
  return AR_ERR_LOCKED;
}

// Whether the file's last commit information is that of another archive, or another volume: 1 or 0,
// or a runtime error.
int is_others(const ar_io* io, const ar_vol* vol, ar_io_file* file, ar_error* error) {
  const ar_vol_uuid& uuid = io->file_index->known.uuid;
  if (uuid == ar_vol_uuid{}) return 0;
  if (vol->index == 0) {
    const std::optional<ar_vol_uuid> found = vol_read_uuid(file);
    return found && *found != uuid ? 1 : 0;
  }
  const int writer = vol_find_writer(file, vol->index, uuid, error);
  return writer < 0 ? writer : (writer == kAnother ? 1 : 0);
}

// Another copy of the archive may have been put in its place.
int check_same_as_closed(const ar_io* io, const ar_vol* vol, ar_io_file* file, ar_error* error) {
  if (!vol->closed || !file->ops.stat) return 0;
  kiv_stat status;
  if (const int result = file->ops.stat(file, &status, error); result < 0) {
    return ar_slot_error(result);
  }
  if (is_same_or_renumbered(*vol->closed, status)) return 0;
  // On a share the numbers may change at any time, and a file that was away has none.
  if (!has_numbers(io) || vol->closed->inode == 0) {
    const int result = is_others(io, vol, file, error);
    if (result <= 0) return ar_slot_error(result);
  }
  kiv_log(KIV_LOG_ERROR, "io#%u: \"%s\" is another file than before", io->id, file->path.c_str());
  return AR_ERR_CHANGED;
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

// An empty file may have been laid there for us, and be readable for all. A later volume is for
// whom the first one is for: a group that shares the archive has set that one's mode.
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
  const int opened = ar_idle_files_make_room(&details, [&](ar_error* latest) {
    if (io->mode == AR_MODE_READONLY) return ar_open_to_read(io, *vol, name, &file, latest);
    const uint32_t flags = open_flags(io, makes);
    return ar_open_own_file(io, *vol, name, flags, &file, latest);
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
    if (rc == 0) rc = check_still_named(io, file, name, error);
  }
  if (rc == 0) rc = check_same_as_closed(io, vol, file, error);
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

// Of the file as it is, or as it was closed. None if it was never seen.
std::optional<kiv_stat> status_of(ar_vol& vol) {
  const std::lock_guard neither_opened_nor_closed(vol.mutex);
  if (vol.file == nullptr) return vol.closed;
  kiv_stat status;
  if (!vol.file->ops.stat || vol.file->ops.stat(vol.file, &status, nullptr) < 0) return {};
  return status;
}

// 1 if the volume's name leads to its file, 0 if not, or a failure.
int is_in_its_place(ar_io* io, ar_vol& vol, ar_error* error) {
  const std::optional<kiv_stat> own = status_of(vol);
  kiv_stat named;
  const int found = find_named(io, file_name(io, vol.index), &named, error);
  // A share that does not answer now has said that all is stored.
  if (!has_numbers(io)) return found != 0 ? 1 : 0;
  if (found <= 0 || !own) return found;
  const bool is_open = vol.file != nullptr;
  return (is_open ? is_same_file(*own, named) : is_same_or_renumbered(*own, named)) ? 1 : 0;
}

// The volumes of a folder, whose files have an identity.
bool has_volume_files(const ar_io* io) {
  return io->dir != nullptr && ar_io_is_multivolume(io) && io->dir->ops.stat != nullptr;
}

int check_in_place(ar_io* io, ar_vol& vol, ar_error* error) {
  const int in_place = is_in_its_place(io, vol, error);
  if (in_place != 0) return std::min(in_place, 0);
  kiv_log(KIV_LOG_ERROR, "io#%u: \"%s\" does not lead to the archive any more", io->id,
          ar_io_path_of(io, file_name(io, vol.index)).c_str());
  return AR_ERR_CHANGED;
}

// Each name is durable before the next file is made, so that a crash leaves no gap among them.
// Whatever lies behind a gap is then not ours. And once the archive was deleted or replaced,
// further volumes would only be in the way of the next one.
int make_files_up_to(ar_io* io, const ar_vol* last, ar_error* error) {
  const std::lock_guard making(io->write.making);
  ar_vol& first = *vol_first(io);
  if (first.file != nullptr && has_volume_files(io)) {
    if (int rc = check_in_place(io, first, error)) return rc;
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

std::vector<ar_file_state> states_of_volumes(ar_io* io) {
  std::vector<ar_file_state> states;
  for (auto& [start, vol] : io->volumes) {
    const kiv_stat status = status_of(vol).value_or(kiv_stat());
    states.push_back(
        {{status.device, status.inode}, status.size, status.mtime_us, status.ctime_us});
  }
  return states;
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

void vol_list_files(ar_io* io) {
  if (!has_volume_files(io)) return;
  for (auto& [start, vol] : io->volumes) {
    if (vol.file != nullptr || vol.is_new) continue;
    kiv_stat status;
    const int result = io->dir->ops.stat(io->dir, file_name(io, vol.index), 0, &status, nullptr);
    vol.closed = result >= 0 ? status : kiv_stat();
  }
  ar_file_page_index_check_volumes(io->file_index, states_of_volumes(io));
}

void vol_note_states(ar_io* io) {
  if (has_volume_files(io) && !io->volumes.empty()) io->file_index->volumes = states_of_volumes(io);
}

int vol_check_writer(const ar_io* io, const ar_vol* vol, ar_error* error) {
  const int result = is_others(io, vol, vol->file, error);
  if (result <= 0) return ar_slot_error(result);
  kiv_log(KIV_LOG_ERROR, "io#%u: \"%s\" holds another archive now", io->id,
          vol->file->path.c_str());
  return AR_ERR_CHANGED;
}

int vol_check_names(ar_io* io, ar_error* error) {
  if (!has_volume_files(io)) return 0;
  const std::shared_lock using_files(io->io_lock);
  for (auto& [start, vol] : io->volumes) {
    if (vol.index != 0 && !vol.synced) continue;
    if (const int result = check_in_place(io, vol, error)) return result;
    vol.synced = false;
  }
  return 0;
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
    if (vol.is_new || is_in_its_place(io, vol, &io->error) != 1) continue;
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
