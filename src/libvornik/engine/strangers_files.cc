#include "libvornik/engine/strangers_files.h"

#include <unistd.h>

#include <array>
#include <utility>

#include "libkiv_io/log.h"
#include "libkiv_io/random.h"
#include "libvornik/base/hex.h"
#include "libvornik/engine/storage.h"
#include "libvornik/engine/volumes.h"

namespace {

constexpr uint32_t kEverybodyWrites = 0002;
constexpr int kAttempts = 10;

int refuse(const ar_io* io, const std::string& name, const char* why, ar_error* error) {
  const std::string path = ar_io_path_of(io, name);
  kiv_log(KIV_LOG_ERROR, "io#%u: \"%s\" is not written: %s", io->id, path.c_str(), why);
  ar_error details = {.code = -KIV_ERR_NOT_PERMITTED,
                      .kind = AR_ERROR_KIND_KIV,
                      .message = why,
                      .path = path,
                      .operation = "vol_open"};
  ar_error_test_and_set(error, &details);
  return -KIV_ERR_NOT_PERMITTED;
}

int stat_named(const ar_io* io, const std::string& name, uint32_t flags, kiv_stat* status) {
  return io->dir->ops.stat(io->dir, name, flags, status, nullptr);
}

// Whether a file that we make in the folder gets this owner.
bool is_owner_of_new_files(const ar_io* io, uint32_t owner) {
  if (owner == geteuid()) return true;
  std::array<uint8_t, 16> random;
  if (kiv_get_urandom(random.data(), random.size()).failed()) return false;
  const std::string name = "." + hex_encode(random);
  ar_io_file* file = nullptr;
  constexpr uint32_t kFlags = KIV_O_RDWR | KIV_O_CREAT | KIV_O_EXCL;
  if (io->dir->ops.open_file(io->dir, name, kFlags, &file, nullptr) < 0) return false;
  kiv_stat made;
  const bool known = file->ops.stat && file->ops.stat(file, &made, nullptr) >= 0;
  file->ops.close(file, nullptr);
  io->dir->ops.unlink_file(io->dir, name, nullptr);
  return known && made.owner == owner;
}

bool may_follow(const ar_io* io, const kiv_stat& link) {
  kiv_stat folder;
  if (stat_named(io, "", 0, &folder) < 0) return false;
  if (geteuid() == 0) return link.owner == folder.owner && is_owner_of_new_files(io, link.owner);
  return link.owner == geteuid() || link.owner == folder.owner || link.owner == 0;
}

// Asks the open file: whoever may rename it can put his own under its name for a moment.
bool is_first_volumes_owner(ar_io* io, const ar_vol& vol, uint32_t owner) {
  ar_io_file* first = vol.index != 0 ? vol_first(io)->file : nullptr;
  kiv_stat status;
  return first != nullptr && first->ops.stat && first->ops.stat(first, &status, nullptr) >= 0 &&
         status.owner == owner;
}

// What makes the open file unfit to be written, or null.
const char* find_fault(ar_io* io, const ar_vol& vol, const kiv_stat& file) {
  if (vol.is_new || file.size == 0) {
    if (file.names > 1) return "It has other names";
    const bool is_own =
        is_first_volumes_owner(io, vol, file.owner) || is_owner_of_new_files(io, file.owner);
    return is_own ? nullptr : "Another user has made it";
  }
  kiv_stat folder;
  if (vol.index != 0 || stat_named(io, "", 0, &folder) < 0 ||
      (folder.mode & kEverybodyWrites) == 0 || file.owner == folder.owner) {
    return nullptr;
  }
  return is_owner_of_new_files(io, file.owner)
             ? nullptr
             : "It is another user's, in a folder that everybody may write";
}

// Gives -KIV_ERR_NOT_FOUND if something else has taken the name since.
int open_existing(ar_io* io, const ar_vol& vol, const std::string& name, const kiv_stat& entry,
                  uint32_t flags, ar_io_file** file, ar_error* error) {
  const bool is_link = (entry.mode & KIV_S_IFMT) == KIV_S_IFLNK;
  if (is_link && !may_follow(io, entry)) {
    return refuse(io, name, "It is a link of another user", error);
  }
  // A volume may be made behind a link of our own, on another disk.
  if (!is_link) flags &= ~KIV_O_CREAT;
  const int opened = io->dir->ops.open_file(io->dir, name, flags, file, error);
  kiv_stat status;
  if (opened < 0 || !(*file)->ops.stat || (*file)->ops.stat(*file, &status, nullptr) < 0) {
    return opened;
  }
  const bool has_numbers = (io->features & AR_IO_UNLINK_WHILE_OPEN) != 0;
  const bool is_another =
      !is_link && has_numbers &&
      std::pair(status.device, status.inode) != std::pair(entry.device, entry.inode);
  const char* fault = is_another ? nullptr : find_fault(io, vol, status);
  if (!is_another && fault == nullptr) return opened;
  ar_io_file* unfit = std::exchange(*file, nullptr);
  unfit->ops.close(unfit, nullptr);
  return is_another ? -KIV_ERR_NOT_FOUND : refuse(io, name, fault, error);
}

}  // namespace

int ar_open_own_file(ar_io* io, const ar_vol& vol, const std::string& name, uint32_t flags,
                     ar_io_file** file, ar_error* error) {
  const bool others_reach_it = (io->features & AR_IO_LOCAL) != 0 && io->dir->ops.stat != nullptr;
  if (!others_reach_it) return io->dir->ops.open_file(io->dir, name, flags, file, error);
  // The name may be taken, or be free again, by the time that we open it.
  int result = 0;
  for (int attempt = 0; attempt < kAttempts; ++attempt) {
    ar_error details;
    kiv_stat entry;
    const bool exists = stat_named(io, name, KIV_STAT_NOFOLLOW, &entry) >= 0;
    if (exists) {
      result = open_existing(io, vol, name, entry, flags, file, &details);
    } else {
      const uint32_t exclusively = (flags & KIV_O_CREAT) != 0 ? KIV_O_EXCL : 0;
      result = io->dir->ops.open_file(io->dir, name, flags | exclusively, file, &details);
    }
    const bool has_changed = result == (exists ? -KIV_ERR_NOT_FOUND : -KIV_ERR_EXISTS);
    if (has_changed && (flags & KIV_O_CREAT) != 0 && attempt + 1 < kAttempts) continue;
    ar_error_test_and_set(error, &details);
    break;
  }
  return result;
}
