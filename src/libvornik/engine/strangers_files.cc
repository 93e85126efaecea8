#include "libvornik/engine/strangers_files.h"

#include <unistd.h>

#include <array>
#include <optional>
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
constexpr uint32_t kAnybody = UINT32_MAX;
constexpr int kAttempts = 10;
constexpr const char* kLaidLink = "It is a link that another user may have laid";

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

// We and root.
bool only_we_write(const kiv_stat& folder) {
  return (folder.owner == 0 || folder.owner == geteuid()) && (folder.mode & kOthersWrite) == 0;
}

bool files_have_numbers(const ar_io* io) { return (io->features & AR_IO_UNLINK_WHILE_OPEN) != 0; }

// For a later volume. Asks the open file: whoever may rename it can put his own under its name for
// a moment.
std::optional<kiv_stat> stat_first(ar_io* io, const ar_vol& vol) {
  ar_io_file* file = vol.index != 0 ? vol_first(io)->file : nullptr;
  kiv_stat first;
  if (file == nullptr || !file->ops.stat || file->ops.stat(file, &first, nullptr) < 0) return {};
  return first;
}

// The other user who may have laid the link, if any.
std::optional<uint32_t> find_suspect(const ar_io* io, const kiv_stat& folder,
                                     const kiv_stat& link) {
  if (geteuid() != 0) {
    if (link.owner == geteuid() || link.owner == folder.owner || link.owner == 0) return {};
    return link.owner;
  }
  if (!is_owner_of_new_files(io, link.owner)) return link.owner;
  // Whoever may write the folder may have moved a link of root's there.
  if (everybody_writes(folder)) return kAnybody;
  if (link.owner != folder.owner) return folder.owner;
  return {};
}

// Whether a known volume may have been moved to another disk. Whoever shares the archive may do so,
// but only root leads root to a file of root's.
bool may_be_moved(ar_io* io, const ar_vol& vol, const kiv_stat& link, const kiv_stat& status) {
  const auto first = stat_first(io, vol);
  return geteuid() != 0 || (first && first->owner == link.owner && status.owner == link.owner);
}

// Whether a volume that has bytes may be another user's, who then reads what we write there.
bool may_be_anothers(const ar_vol& vol, const kiv_stat& folder,
                     const std::optional<kiv_stat>& first, const kiv_stat& file) {
  if (vol.index == 0) return !everybody_writes(folder) || file.owner == folder.owner;
  const bool may_use_first = !first || (first->mode & (kOthersWrite | kEverybodyReads)) != 0;
  return may_use_first || only_we_write(folder);
}

// What makes the open file unfit to be written, or null.
const char* find_fault(ar_io* io, const ar_vol& vol, const kiv_stat& folder, const kiv_stat& file,
                       bool is_known) {
  const bool is_empty = vol.is_new || file.size == 0;
  const bool is_swapped = files_have_numbers(io) && vol.closed && vol.closed->inode != 0 &&
                          vol.closed->owner != file.owner;
  // Neither is written: the one was only looked into, since no commit tells of it, and is removed
  // and made anew. The other is found out as a change.
  if (is_known && ((is_empty && !vol.closed) || is_swapped)) return nullptr;
  if (is_empty && file.names > 1) return "It has other names";
  const auto first = stat_first(io, vol);
  const bool is_fit = (first && file.owner == first->owner) ||
                      (!is_empty && may_be_anothers(vol, folder, first, file)) ||
                      is_owner_of_new_files(io, file.owner);
  return is_fit ? nullptr : "Another user has made it";
}

// Whether a file that has bytes may be that of a known volume.
bool may_be_its_file(const ar_io* io, const ar_vol& vol, ar_io_file* file) {
  if (vol_begins_like_one(file, vol.index, nullptr) <= 0) return false;
  // Until the last commit was read, volumes are only looked into.
  const ar_vol_uuid& uuid = io->file_index->known.uuid;
  if (!vol.closed || uuid == ar_vol_uuid{}) return true;
  return vol_find_writer(file, vol.index, uuid, nullptr) != kAnother;
}

int give_up(ar_io_file** file, int result) {
  ar_io_file* unfit = std::exchange(*file, nullptr);
  unfit->ops.close(unfit, nullptr);
  return result;
}

// Gives -KIV_ERR_EXISTS if the name leads to something else now, or is free.
int open_existing(ar_io* io, const ar_vol& vol, const std::string& name, const kiv_stat& entry,
                  uint32_t flags, ar_io_file** file, ar_error* error) {
  const bool makes = (flags & KIV_O_CREAT) != 0;
  const bool is_link = (entry.mode & KIV_S_IFMT) == KIV_S_IFLNK;
  // One of the later volumes that the archive has already.
  const bool is_known = !makes && !vol.is_new && vol.index != 0;
  kiv_stat folder, status;
  if (stat_named(io, "", 0, &folder) < 0) folder.mode = kEverybodyWrites;
  const auto suspect = is_link ? find_suspect(io, folder, entry) : std::nullopt;
  // A volume may be made behind a link of our own, on another disk. But where others may write the
  // folder, another link can have taken its place by now, and root can make a file anywhere.
  const bool may_make = is_link && !suspect && (geteuid() != 0 || only_we_write(folder));
  if (!may_make) flags &= ~KIV_O_CREAT;
  const int opened = io->dir->ops.open_file(io->dir, name, flags, file, error);
  if (opened == -KIV_ERR_NOT_FOUND && makes && is_link && !may_make) {
    return refuse(io, name, kLaidLink, error);
  }
  if (makes && vol.index != 0 && ar_slot_error(opened) == AR_ERR_ACCESS &&
      ar_is_left_unused(io, name) && io->dir->ops.unlink_file(io->dir, name, nullptr) >= 0) {
    return -KIV_ERR_EXISTS;
  }
  if (opened < 0 || !(*file)->ops.stat || (*file)->ops.stat(*file, &status, nullptr) < 0) {
    return opened;
  }
  if (!is_link && files_have_numbers(io) &&
      std::pair(status.device, status.inode) != std::pair(entry.device, entry.inode)) {
    return give_up(file, -KIV_ERR_EXISTS);
  }
  // He could as well have put a file of his own here.
  const bool may_follow =
      !suspect || status.owner == *suspect || (is_known && may_be_moved(io, vol, entry, status));
  const char* fault = may_follow ? find_fault(io, vol, folder, status, is_known) : kLaidLink;
  // Under a known volume's name others can put another file of ours, which they may read.
  if (fault == nullptr && is_known && status.size != 0 && (is_link || !only_we_write(folder)) &&
      !may_be_its_file(io, vol, *file)) {
    fault = "Another file has taken the place of the volume";
  }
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
  const bool makes = (flags & KIV_O_CREAT) != 0;
  // The name may be taken, or be free again, by the time that we open it.
  for (int attempt = 1;; ++attempt) {
    ar_error details;
    kiv_stat entry;
    const bool exists = stat_named(io, name, KIV_STAT_NOFOLLOW, &entry) >= 0;
    const uint32_t exclusively = makes ? KIV_O_EXCL : 0;
    int result = exists
                     ? open_existing(io, vol, name, entry, flags, file, &details)
                     : io->dir->ops.open_file(io->dir, name, flags | exclusively, file, &details);
    if (!exists && !makes && result >= 0) result = give_up(file, -KIV_ERR_EXISTS);
    const bool has_gone = exists && makes && result == -KIV_ERR_NOT_FOUND;
    if ((has_gone || result == -KIV_ERR_EXISTS) && attempt < kAttempts) continue;
    ar_error_test_and_set(error, &details);
    return result;
  }
}

int ar_open_to_read(ar_io* io, const ar_vol& vol, const std::string& name, ar_io_file** file,
                    ar_error* error) {
  const int opened = io->dir->ops.open_file(io->dir, name, KIV_O_RDONLY, file, error);
  const bool has_links = (io->features & (AR_IO_LOCAL | AR_IO_OBJECT_STORAGE)) == AR_IO_LOCAL;
  if (opened < 0 || vol.index == 0 || geteuid() != 0 || !has_links) return opened;
  const auto first = stat_first(io, vol);
  kiv_stat status, entry;
  if (!(*file)->ops.stat || (*file)->ops.stat(*file, &status, nullptr) < 0 ||
      (first && status.owner == first->owner) ||
      stat_named(io, name, KIV_STAT_NOFOLLOW, &entry) < 0 || status.owner == entry.owner) {
    return opened;
  }
  return give_up(file, refuse(io, name, kLaidLink, error));
}
