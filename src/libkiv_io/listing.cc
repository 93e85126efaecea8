#include "libkiv_io/listing.h"

#include <dirent.h>
#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <string_view>

#include "libkiv_io/bug.h"
#include "libkiv_io/internal/host_stat.h"
#include "libkiv_io/process.h"
#include "platform/unique_fd.h"

namespace {

class LocalListing final : public kiv_dirent {
 public:
  LocalListing(DIR* directory, std::uint32_t flags)
      : directory_(directory, closedir), flags_(flags) {}

  kiv_sys_result next() {
    for (;;) {
      name = nullptr;
      errno = 0;
      const dirent* entry = readdir(directory_.get());
      if (!entry) return errno == 0 ? kiv_sys_result::counted(0) : kiv_sys_result::failure(errno);
      if (const std::string_view text = entry->d_name; text == "." || text == "..") continue;
      const kiv_sys_result described = describe(*entry);
      if (described.errno_value() == ENOENT) continue;  // Deleted since it was listed.
      name = entry->d_name;
      return described.ok() ? kiv_sys_result::counted(1) : described;
    }
  }

 private:
  kiv_sys_result describe(const dirent& entry) {
    stat = {.mode = static_cast<std::uint32_t>(DTTOIF(entry.d_type))};
    if (!(flags_ & KIV_DIRENT_STAT) && entry.d_type != DT_UNKNOWN) return KIV_OK;
    const kiv_sys_result described =
        kiv::stat_at(dirfd(directory_.get()), entry.d_name, AT_SYMLINK_NOFOLLOW, stat);
    // Root is refused what a user has mounted with FUSE. That must not hide its neighbours.
    const bool is_refused = described.failed() && described.errno_value() != ENOENT;
    return is_refused && entry.d_type == DT_DIR ? KIV_OK : described;
  }

  std::unique_ptr<DIR, int (*)(DIR*)> directory_;
  std::uint32_t flags_;
};

// Each step starts from the open directory above it, so no path is followed twice.
void remove_contents(int parent, const char* name) {
  Platform::UniqueFd opened(openat(parent, name, O_RDONLY | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC));
  DIR* directory = opened ? fdopendir(opened.Get()) : nullptr;
  if (!directory) return;
  const int descriptor = opened.Release();
  for (LocalListing entry(directory, 0); entry.next().count() > 0;) {
    if (unlinkat(descriptor, entry.name, 0) == 0) continue;
    remove_contents(descriptor, entry.name);
    unlinkat(descriptor, entry.name, AT_REMOVEDIR);
  }
}

}  // namespace

kiv_sys_result kiv_dirent_first(const std::string& path, std::uint32_t flags,
                                kiv_dirent_ptr& entry) {
  DIR* directory = opendir(path.c_str());
  if (!directory) return kiv_sys_result::failure(errno);
  auto listing = std::make_unique<LocalListing>(directory, flags);
  const kiv_sys_result result = listing->next();
  if (result.ok()) entry = std::move(listing);
  return result;
}

kiv_sys_result kiv_dirent_next(kiv_dirent& entry) {
  auto* listing = dynamic_cast<LocalListing*>(&entry);
  KIV_ASSERT(listing);
  return listing->next();
}

kiv_sys_result kiv_sync_remove_tree(std::string path) {
  // A '/', "." or ".." at the end would lead through a link.
  while (path.ends_with('/')) path.pop_back();
  const std::size_t start = path.rfind('/') + 1;
  const std::string name = path.substr(start);
  if (name.empty() || name == "." || name == "..") return kiv_sync_rmdir(path);
  const std::string around = start == 0 ? "." : path.substr(0, start);
  const Platform::UniqueFd folder(open(around.c_str(), O_PATH | O_DIRECTORY | O_CLOEXEC));
  if (!folder) return kiv_sys_result::failure(errno);
  remove_contents(folder.Get(), name.c_str());
  const int removed = unlinkat(folder.Get(), name.c_str(), AT_REMOVEDIR);
  return removed == 0 ? KIV_OK : kiv_sys_result::failure(errno);
}

kiv_sys_result kiv_co_dirent_first(const std::string& path, std::uint32_t flags,
                                   kiv_dirent_ptr& entry) {
  return kiv_co_filejob(kiv_disk_of(path), [&] { return kiv_dirent_first(path, flags, entry); });
}

kiv_sys_result kiv_co_dirent_next(kiv_dirent& entry) {
  return kiv_co_filejob([&] { return kiv_dirent_next(entry); });
}

void kiv_co_dirent_close(kiv_dirent_ptr entry) {
  if (entry) kiv_co_filejob([&] { entry.reset(); });
}
