#include "libvornik/engine/strangers_files.h"

#include <unistd.h>

#include <array>
#include <utility>

#include "libkiv_io/clock.h"
#include "libkiv_io/log.h"
#include "libkiv_io/random.h"
#include "libvornik/base/hex.h"
#include "libvornik/engine/storage.h"
#include "libvornik/engine/volume_bytes.h"
#include "libvornik/engine/volumes.h"

namespace {

constexpr uint32_t kEverybodyWrites = 0002;
constexpr uint32_t kOthersWrite = 0022;
constexpr uint32_t kEverybodyReads = 0004;
constexpr int kAttempts = 10;
constexpr const char* kDoubtfulLink = "It is a link that another user may have laid";

int refuse(const ar_io* io, const std::string& name, const char* why, ar_error* error) {
  const std::string path = ar_io_path_of(io, name);
  kiv_log(KIV_LOG_ERROR, "io#%u: \"%s\" is not used: %s", io->id, path.c_str(), why);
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

bool everybody_writes(const kiv_stat& folder) { return (folder.mode & kEverybodyWrites) != 0; }

// Whether it may lead anywhere, also to a file that is yet to be made. A known volume may have been
// moved to another disk by anybody who shares the archive.
bool may_follow(const ar_io* io, const kiv_stat& folder, const kiv_stat& link, bool is_known) {
  if (geteuid() != 0) {
    return is_known || link.owner == geteuid() || link.owner == folder.owner || link.owner == 0;
  }
  return !everybody_writes(folder) && link.owner == folder.owner &&
         is_owner_of_new_files(io, link.owner);
}

// Asks the open file: whoever may rename it can put his own under its name for a moment.
bool stat_first(ar_io* io, kiv_stat* status) {
  ar_io_file* first = vol_first(io)->file;
  return first != nullptr && first->ops.stat && first->ops.stat(first, status, nullptr) >= 0;
}

// Whether root may use the file that another link leads to: its user could as well have put a file
// of his own there. A link of root's may have been moved, so its owner says nothing.
bool is_of_the_same_user(const ar_io* io, const kiv_stat& folder, const kiv_stat& link,
                         const kiv_stat& file) {
  if (geteuid() != 0) return false;
  if (!is_owner_of_new_files(io, link.owner)) return file.owner == link.owner;
  return !everybody_writes(folder) && file.owner == folder.owner;
}

bool is_owner_of_first(ar_io* io, uint32_t owner) {
  kiv_stat first;
  return stat_first(io, &first) && first.owner == owner;
}

// Root may have moved a later volume of its own to another disk. Another user may as well have
// moved a link of root's there, so the file has to begin like a volume too.
bool may_be_moved_by_root(ar_io* io, const kiv_stat& link, const kiv_stat& file) {
  return link.owner == 0 && file.owner == 0 && is_owner_of_first(io, 0);
}

bool is_trusted_as_first(const ar_io* io, const kiv_stat& file) {
  kiv_stat folder;
  return stat_named(io, "", 0, &folder) < 0 || !everybody_writes(folder) ||
         file.owner == folder.owner || is_owner_of_new_files(io, file.owner);
}

// Whoever owns a later volume reads what is written there from now on. He gains nothing by it if he
// may use the first one anyway, and has not put it there if he may not write the folder. An empty
// one is what a crash has left: it is removed, and made anew.
bool is_trusted_as_later(ar_io* io, const kiv_stat& file) {
  kiv_stat first, folder;
  if (file.size == 0 || !stat_first(io, &first) || file.owner == first.owner) return true;
  if ((first.mode & (kOthersWrite | kEverybodyReads)) != 0) return true;
  const bool is_closed_to_others = stat_named(io, "", 0, &folder) >= 0 &&
                                   (folder.owner == 0 || folder.owner == geteuid()) &&
                                   (folder.mode & kOthersWrite) == 0;
  return is_closed_to_others || is_owner_of_new_files(io, file.owner);
}

// What makes the open file unfit to be written, or null.
const char* find_fault(ar_io* io, const ar_vol& vol, const kiv_stat& file, bool may_be_made) {
  constexpr const char* kOthers = "Another user has made it";
  if ((may_be_made || vol.index == 0) && (vol.is_new || file.size == 0)) {
    if (file.names > 1) return "It has other names";
    const bool is_own = (vol.index != 0 && is_owner_of_first(io, file.owner)) ||
                        is_owner_of_new_files(io, file.owner);
    return is_own ? nullptr : kOthers;
  }
  if (vol.index == 0) {
    return is_trusted_as_first(io, file)
               ? nullptr
               : "It is another user's, in a folder that everybody may write";
  }
  // What was swapped since the volume was closed is found out by its number, as a change.
  const bool has_number =
      (io->features & AR_IO_UNLINK_WHILE_OPEN) != 0 && vol.closed && vol.closed->inode != 0;
  const bool may_be_swapped = has_number && vol.closed->owner != file.owner;
  return may_be_swapped || is_trusted_as_later(io, file) ? nullptr : kOthers;
}

int give_up(ar_io_file** file, int result) {
  ar_io_file* unfit = std::exchange(*file, nullptr);
  unfit->ops.close(unfit, nullptr);
  return result;
}

// Gives -KIV_ERR_EXISTS if the name leads to something else now, or is free.
int open_existing(ar_io* io, const ar_vol& vol, const std::string& name, const kiv_stat& entry,
                  uint32_t flags, ar_io_file** file, ar_error* error) {
  const bool is_link = (entry.mode & KIV_S_IFMT) == KIV_S_IFLNK;
  kiv_stat folder, target;
  if (is_link && stat_named(io, "", 0, &folder) < 0) return refuse(io, name, kDoubtfulLink, error);
  const bool may_be_made = (flags & KIV_O_CREAT) != 0;
  const bool is_known = !may_be_made && vol.index != 0;
  const bool is_doubtful = is_link && !may_follow(io, folder, entry, is_known);
  const auto may_be_roots = [&](const kiv_stat& found) {
    return is_doubtful && is_known && may_be_moved_by_root(io, entry, found);
  };
  const auto misleads = [&](const kiv_stat& found) {
    return is_doubtful && !may_be_roots(found) && !is_of_the_same_user(io, folder, entry, found);
  };
  if (is_doubtful && (stat_named(io, name, 0, &target) < 0 ? may_be_made : misleads(target))) {
    return refuse(io, name, kDoubtfulLink, error);
  }
  // A volume may be made behind a link of our own, on another disk.
  if (!is_link || is_doubtful) flags &= ~KIV_O_CREAT;
  const int opened = io->dir->ops.open_file(io->dir, name, flags, file, error);
  const bool may_be_left = may_be_made && vol.index != 0 && ar_slot_error(opened) == AR_ERR_ACCESS;
  if (may_be_left && ar_is_left_unused(io, name) &&
      io->dir->ops.unlink_file(io->dir, name, nullptr) >= 0) {
    return -KIV_ERR_EXISTS;
  }
  kiv_stat status;
  if (opened < 0 || !(*file)->ops.stat || (*file)->ops.stat(*file, &status, nullptr) < 0) {
    return opened;
  }
  const bool has_numbers = (io->features & AR_IO_UNLINK_WHILE_OPEN) != 0;
  if (!is_link && has_numbers &&
      std::pair(status.device, status.inode) != std::pair(entry.device, entry.inode)) {
    return give_up(file, -KIV_ERR_EXISTS);
  }
  const bool is_led_astray =
      misleads(status) ||
      (may_be_roots(status) && vol_begins_like_one(*file, vol.index, nullptr) <= 0);
  const char* fault = is_led_astray ? kDoubtfulLink : find_fault(io, vol, status, may_be_made);
  return fault == nullptr ? opened : give_up(file, refuse(io, name, fault, error));
}

}  // namespace

bool ar_is_left_unused(const ar_io* io, const std::string& name) {
  constexpr uint64_t kHourUs = 3'600'000'000;
  kiv_stat status;
  return io->dir->ops.stat != nullptr && stat_named(io, name, KIV_STAT_NOFOLLOW, &status) >= 0 &&
         (status.mode & KIV_S_IFMT) == KIV_S_IFREG && status.size == 0 &&
         status.mtime_us + kHourUs < get_real_time_ms() * 1000;
}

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
    const bool makes = (flags & KIV_O_CREAT) != 0;
    if (exists) {
      result = open_existing(io, vol, name, entry, flags, file, &details);
    } else {
      const uint32_t exclusively = makes ? KIV_O_EXCL : 0;
      result = io->dir->ops.open_file(io->dir, name, flags | exclusively, file, &details);
      if (result >= 0 && !makes) result = give_up(file, -KIV_ERR_EXISTS);
    }
    const bool has_gone = exists && makes && result == -KIV_ERR_NOT_FOUND;
    if ((has_gone || result == -KIV_ERR_EXISTS) && attempt + 1 < kAttempts) continue;
    ar_error_test_and_set(error, &details);
    break;
  }
  return result;
}

int ar_open_to_read(ar_io* io, const ar_vol& vol, const std::string& name, ar_io_file** file,
                    ar_error* error) {
  const int opened = io->dir->ops.open_file(io->dir, name, KIV_O_RDONLY, file, error);
  const bool has_links = (io->features & (AR_IO_LOCAL | AR_IO_OBJECT_STORAGE)) == AR_IO_LOCAL;
  const bool may_mislead = opened >= 0 && vol.index != 0 && geteuid() == 0 && has_links;
  kiv_stat status, entry;
  if (!may_mislead || !(*file)->ops.stat || (*file)->ops.stat(*file, &status, nullptr) < 0 ||
      is_owner_of_first(io, status.owner) || stat_named(io, name, KIV_STAT_NOFOLLOW, &entry) < 0 ||
      status.owner == entry.owner) {
    return opened;
  }
  return give_up(file, refuse(io, name, kDoubtfulLink, error));
}
