#include "libvornik/io/local_name.h"

#include <fcntl.h>
#include <unistd.h>

#include <algorithm>
#include <utility>
#include <vector>

#include "libkiv_io/log.h"
#include "libvornik/local.h"
#include "platform/held_entry.h"
#include "platform/open_file_lock.h"
#include "platform/other_users.h"

namespace {

constexpr size_t kMostLinks = 40;  // The host follows as many.
constexpr int kAttempts = 10;

constexpr const char* kAnothersFile =
    "It belongs to another user, in a folder where all may write. "
    "Keep archives in a folder of your own or of your group";
constexpr const char* kMisleadingLink =
    "It is another user's link to what is not his. Make the link yours or root's (chown -h)";

struct named_entry {
  std::string path;
  bool exists = false;
  struct stat folder_status {};
  struct stat status {};
  // Held where others may change the folder, so that all is asked of the same entry.
  std::string name;
  Platform::UniqueFd folder;
  Platform::UniqueFd entry;
};

kiv_sys_result look_at(named_entry& found) {
  std::string_view name = found.path;
  const std::string folder = ar_io_get_dir_path(&name);
  if (stat(folder.c_str(), &found.folder_status) != 0) return kiv_sys_result::failure(errno);
  if (Platform::OnlyWeMayChange(found.folder_status)) {
    found.exists = lstat(found.path.c_str(), &found.status) == 0;
  } else {
    found.name = name;
    found.folder = Platform::UniqueFd(open(folder.c_str(), O_PATH | O_DIRECTORY | O_CLOEXEC));
    if (!found.folder || fstat(found.folder.Get(), &found.folder_status) != 0) {
      return kiv_sys_result::failure(errno);
    }
    found.entry = Platform::HoldEntry(found.folder.Get(), found.name);
    found.exists = found.entry && fstat(found.entry.Get(), &found.status) == 0;
  }
  return found.exists || errno == ENOENT ? KIV_OK : kiv_sys_result::failure(errno);
}

int read_link(const named_entry& found, std::string& text) {
  return found.entry ? Platform::ReadLink(found.entry.Get(), "", text)
                     : Platform::ReadLink(AT_FDCWD, found.path, text);
}

// What leads the host to the same entry, whatever has the name by now.
std::string way_to(const named_entry& found) {
  if (!found.folder || !Platform::HasPathsOfHeld()) return found.path;
  return found.exists
             ? Platform::PathOfHeld(found.entry.Get())
             : ar_io_append_local_path(Platform::PathOfHeld(found.folder.Get()), found.name);
}

kiv_sys_result refuse(const named_entry& found, const char* why, ar_error& refusal) {
  kiv_log(KIV_LOG_ERROR, "io: \"%s\" is not used: %s", found.path.c_str(), why);
  refusal = {.code = EACCES,
             .kind = AR_ERROR_KIND_ERRNO,
             .message = why,
             .path = found.path,
             .operation = "open_by_rule"};
  return kiv_sys_result::failure(EACCES);
}

// Goes on from the path in `found` to what is no link. With KIV_O_CREAT it may be missing.
kiv_sys_result follow(named_entry& found, uint32_t flags, ar_error& refusal) {
  const bool writes = (flags & KIV_O_ACCMODE) != KIV_O_RDONLY;
  std::vector<named_entry> links;
  for (;;) {
    if (const kiv_sys_result result = look_at(found); result.failed()) return result;
    if (found.entry && writes && !Platform::MayTake(found.folder.Get(), found.status)) {
      if (errno != EACCES) return kiv_sys_result::failure(errno);
      return refuse(found, kAnothersFile, refusal);
    }
    if (!found.exists || !S_ISLNK(found.status.st_mode)) break;
    if (links.size() == kMostLinks) return kiv_sys_result::failure(ELOOP);
    std::string text;
    if (read_link(found, text) != 0) return kiv_sys_result::failure(errno);
    std::string_view name = found.path;
    if (!text.starts_with('/')) text = ar_io_append_local_path(ar_io_get_dir_path(&name), text);
    links.push_back(std::exchange(found, named_entry{.path = text}));
  }
  if (!found.exists && (flags & KIV_O_CREAT) == 0) return kiv_sys_result::failure(ENOENT);
  // What is missing would be ours. Only root gives it to the one for whom it is.
  struct stat target = found.exists ? found.status : found.folder_status;
  if (!found.exists && geteuid() != 0) target.st_uid = geteuid();
  const auto misleads = [&](const named_entry& link) {
    return !Platform::MayFollow(link.folder_status, link.status, target);
  };
  const auto refused = std::find_if(links.begin(), links.end(), misleads);
  if (refused == links.end()) return KIV_OK;
  return refuse(*refused, kMisleadingLink, refusal);
}

// Another user who has laid an empty file may have it open, and read what we write, or it is
// another name of a file elsewhere.
bool remove_laid_file(const named_entry& found) {
  if (!found.entry || !S_ISREG(found.status.st_mode) || found.status.st_size != 0) return false;
  constexpr int kFlags = O_RDWR | O_NOFOLLOW | O_NONBLOCK | O_CLOEXEC;
  const Platform::UniqueFd file(openat(found.folder.Get(), found.name.c_str(), kFlags));
  struct stat locked;
  return file && Platform::LockOpenFile(file.Get()) && fstat(file.Get(), &locked) == 0 &&
         locked.st_size == 0 && unlinkat(found.folder.Get(), found.name.c_str(), 0) == 0;
}

}  // namespace

kiv_sys_result ar_io_open_by_rule(const std::string& path, uint32_t flags, uint32_t mode,
                                  int& descriptor, ar_error& refusal) {
  if ((flags & KIV_O_EXCL) != 0) return ar_safe_posix_sync_open(path, flags, mode, descriptor);
  // The name may be taken, or be free again, by the time that we open it.
  bool is_made = false;
  for (int attempt = 1;; ++attempt) {
    named_entry found{.path = path};
    if (const auto result = follow(found, flags, refusal); result.failed()) return result;
    if ((flags & KIV_O_CREAT) != 0 && !is_made && remove_laid_file(found)) found.exists = false;
    const uint32_t its_flags = found.exists ? flags & ~KIV_O_CREAT : flags | KIV_O_EXCL;
    const kiv_sys_result opened =
        ar_safe_posix_sync_open(way_to(found), its_flags, mode, descriptor);
    const bool has_changed = opened.errno_value() == (found.exists ? ENOENT : EEXIST);
    // On a share, fs.protected_regular refuses root the file that it has just made, as another's.
    is_made = !is_made && !found.exists && opened.errno_value() == EACCES && geteuid() == 0;
    if (!(has_changed || is_made) || attempt == kAttempts) return opened;
  }
}

kiv_sys_result ar_io_stat_by_rule(const std::string& path, kiv_stat& status, ar_error& refusal) {
  named_entry found{.path = path};
  if (const auto result = follow(found, KIV_O_RDONLY, refusal); result.failed()) return result;
  return kiv_sync_stat(way_to(found), 0, status);
}
