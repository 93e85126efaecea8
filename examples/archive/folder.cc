#include "folder.h"

#include <fcntl.h>
#include <libkiv_io/listing.h>
#include <limits.h>
#include <unistd.h>

std::string PathOf(const kiv_co_file& folder) {
  return "/proc/self/fd/" + std::to_string(folder.descriptor()) + '/';
}

kiv_sys_result Open(const kiv_co_file& folder, const std::string& name, Kind kind, Opened* opened) {
  const int flags = kind == kLink ? O_PATH : kind == kFolder ? O_DIRECTORY : O_NONBLOCK;
  int descriptor;
  do {  // Waits for no pipe that has taken a file's place, but for another program's lease.
    descriptor = openat(folder.descriptor(), name.c_str(), flags | O_NOFOLLOW | O_CLOEXEC);
  } while (descriptor < 0 && errno == EWOULDBLOCK && usleep(2000) == 0);
  if (descriptor < 0) return kiv_sys_result::failure(errno == ELOOP ? ENOENT : errno);
  opened->file = kiv_co_file_alloc_regular(descriptor);
  if (fstat(descriptor, &opened->status) != 0) return kiv_sys_result::failure(errno);
  if (KindOf(opened->status.st_mode) != kind) return kiv_sys_result::failure(ENOENT);
  if (kind != kLink) return KIV_OK;

  char target[PATH_MAX];
  const ssize_t size = readlinkat(descriptor, "", target, sizeof target);
  if (size > 0) opened->target.assign(target, size);
  return kiv_sys_result::of_call(size);
}

static kiv_sys_result List(Folder* folder) {
  const std::string path = PathOf(*folder->opened.file);
  kiv_dirent_ptr entry;
  kiv_sys_result more = kiv_sync_stat(path, 0, folder->status);
  if (more.ok()) more = kiv_dirent_first(path, KIV_DIRENT_STAT, entry);
  for (; more.count() > 0; more = kiv_dirent_next(*entry)) {
    const Kind kind = KindOf(entry->stat.mode);
    if (kind == kFolder) folder->entries[entry->name + std::string("/")] = entry->stat;
    if (kind == kFile || kind == kLink) folder->entries[entry->name] = entry->stat;
  }
  folder->is_listed = more.ok();
  return more;
}

kiv_sys_result Enter(const kiv_co_file& above, std::string name, Folder* folder) {
  name.pop_back();  // With the slash, a link would be followed.
  const kiv_sys_result opened = Open(above, name, kFolder, &folder->opened);
  return opened.ok() ? List(folder) : opened;
}
