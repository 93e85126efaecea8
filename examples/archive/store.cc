#include <fcntl.h>
#include <libkiv_io/listing.h>
#include <libkiv_io/process.h>
#include <libvornik/item_list.h>
#include <libvornik/stream.h>
#include <limits.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <map>
#include <vector>

#include "jobs.h"

namespace {

// A longer path could not be made again.
constexpr size_t kLongestName = PATH_MAX - 100;

struct Opened {
  kiv_co_file_ptr file;
  struct stat status;
  std::string target;  // Of a link.
};

// Opens what an open folder holds under this name, if it is still of this kind.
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

kiv_sys_result Read(const Opened& from, char* buffer, size_t size, uint64_t offset) {
  if (from.target.empty()) return kiv_co_file_read(*from.file, buffer, size, offset);
  return kiv_sys_result::counted(from.target.copy(buffer, size, offset));
}

// Copies up to the end, also if the file has become shorter. Gives the archive's failure; that of
// the file is in `read`.
int Fill(ar_item* item, const Opened& from, kiv_sys_result* read) {
  const uint64_t size = from.target.empty() ? from.status.st_size : from.target.size();
  ar_stream* stream = nullptr;
  int result = archive_item_get_write_stream(item, 0, &stream);
  if (result < 0) return result;
  std::vector<char> buffer(std::min<uint64_t>(size, 4 << 20));
  uint64_t offset = 0;
  for (; result == 0 && offset < size; offset += read->count()) {
    const size_t wanted = std::min<uint64_t>(size - offset, buffer.size());
    *read = Read(from, buffer.data(), wanted, offset);
    if (read->count() == 0) break;
    result = archive_stream_write(stream, offset, buffer.data(), read->count(), 0);
  }
  if (result == 0) result = archive_stream_truncate(stream, offset);
  return First(result, archive_stream_close(stream));
}

struct Folder {
  std::string name;  // In the archive; it ends with a slash.
  Opened opened;
  kiv_stat status;
  std::map<std::string, kiv_stat> entries;  // The names of folders end with a slash.
  std::string done;                         // The last of them that was stored.
  bool is_listed = false;                   // Completely.
};

std::string PathOf(const Folder& folder) {
  return "/proc/self/fd/" + std::to_string(folder.opened.file->descriptor()) + '/';
}

kiv_sys_result List(Folder* folder) {
  kiv_dirent_ptr entry;
  kiv_sys_result more = kiv_sync_stat(PathOf(*folder), 0, folder->status);
  if (more.ok()) more = kiv_dirent_first(PathOf(*folder), KIV_DIRENT_STAT, entry);
  for (; more.count() > 0; more = kiv_dirent_next(*entry)) {
    const Kind kind = KindOf(entry->stat.mode);
    if (kind == kFolder) folder->entries[entry->name + std::string("/")] = entry->stat;
    if (kind == kFile || kind == kLink) folder->entries[entry->name] = entry->stat;
  }
  folder->is_listed = more.ok();
  return more;
}

// Owner and group follow the attributes. Whatever changes them changes the ctime too.
bool IsSame(const ar_item_info& last, const kiv_stat& now) {
  return last.completed && last.user_value.starts_with(Attributes(now) + ' ');
}

// Whether a disk that ignores case has this name in another spelling. One that it has just so was
// made since the folder was listed.
bool IsRespelt(const Folder& folder, const std::string& entry) {
  kiv_stat now;
  if (kiv_sync_stat(PathOf(folder) + entry, KIV_STAT_NOFOLLOW, now).failed()) return false;
  kiv_dirent_ptr each;
  kiv_sys_result more = kiv_dirent_first(PathOf(folder), 0, each);
  while (more.count() > 0 && each->name != entry) more = kiv_dirent_next(*each);
  return more.ok() && more.count() == 0;
}

// Whether the folder has something else, of another kind or spelling, in place of what was on the
// way to this name.
bool HasReplaced(const Folder& folder, const std::string& name) {
  const size_t begin = folder.name.size();
  const size_t end = name.find('/', begin);
  const std::string entry = name.substr(begin, end - begin);
  if (folder.entries.contains(end == std::string::npos ? entry + '/' : entry)) return true;
  return folder.is_listed && on_worker(kiv_pool::io, [&] { return IsRespelt(folder, entry); });
}

// Each folder on the way down stays open, and what it holds is opened from there: so all is stored,
// whatever happens to their names and disks meanwhile, and no link leads elsewhere.
//
// The names go by the archive's order. In a folder's own order, looking up many of them reads the
// index again and again; so, one list of what the last backup has keeps pace with us.
class Walk {
 public:
  Walk(archive* ar, const std::string& root) : ar_(ar), root_(root) {}

  int Run(const kiv_co_file& root) {
    last_.show_incomplete = true;
    more_ = ar_item_list_start(ar_, &last_);
    int result = Enter(root, ".", "/");
    while (result == 0 && !way_.empty()) result = Step(&way_.back());
    return result;
  }

 private:
  int Step(Folder* folder) {
    const auto next = folder->entries.upper_bound(folder->done);
    if (next == folder->entries.end()) return Leave();
    const auto& [name, status] = *next;
    folder->done = name;
    const std::string full_name = folder->name + name;
    if (full_name.size() > kLongestName) {
      return Skip(root_ + full_name, kiv_sys_result::failure(ENAMETOOLONG));
    }
    if (!name.ends_with('/')) return Store(*folder, name, full_name, status);
    // With the slash, a link would be followed.
    return Enter(*folder->opened.file, name.substr(0, name.size() - 1), full_name);
  }

  // What the last backup has besides stays: it was there when we began, and may have been moved to
  // where we have been, or its disk was unmounted.
  int PassTo(const std::string& name) {
    for (; more_ > 0 && last_.item.name < name; more_ = ar_item_list_next(&last_)) {
      if (way_.empty() || !HasReplaced(way_.back(), last_.item.name)) continue;
      if (int result = archive_item_del(ar_, last_.item.name, /*recursive=*/false)) return result;
    }
    return std::min(more_, 0);
  }

  // Leaves `last` as it is if the last backup does not have the name.
  int Find(const std::string& name, ar_item_info* last) {
    const int result = PassTo(name);
    if (result < 0 || more_ == 0 || last_.item.name != name) return result;
    *last = std::move(last_.item);
    more_ = ar_item_list_next(&last_);
    return std::min(more_, 0);
  }

  int Enter(const kiv_co_file& above, const std::string& name, const std::string& full_name) {
    ar_item_info last;
    if (int result = Find(full_name, &last)) return result;
    Folder folder;
    folder.name = full_name;
    // One crossing to the workers for the whole folder: each costs about as much as a small file.
    const kiv_sys_result listed = on_worker(kiv_pool::io, [&] {
      const kiv_sys_result result = Open(above, name, kFolder, &folder.opened);
      return result.ok() ? List(&folder) : result;
    });
    if (listed.failed()) Skip(root_ + full_name, listed);
    way_.push_back(std::move(folder));
    const Folder& entered = way_.back();
    if (!entered.opened.file || IsSame(last, entered.status)) return 0;
    return Put(full_name, kFolder, entered.status, entered.opened);
  }

  int Leave() {
    std::string end = way_.back().name;
    ++end.back();  // No name lies between this and those that are in the folder.
    const int result = PassTo(end);
    way_.pop_back();
    return result;
  }

  int Store(const Folder& folder, const std::string& name, const std::string& full_name,
            const kiv_stat& listed) {
    ar_item_info last;
    if (int result = Find(full_name, &last)) return result;
    if (IsSame(last, listed) && last.size == listed.size) return 0;

    const Kind kind = KindOf(listed.mode);
    Opened opened;
    const kiv_sys_result found =
        on_worker(kiv_pool::io, [&] { return Open(*folder.opened.file, name, kind, &opened); });
    if (found.errno_value() == ENOENT) return 0;  // Deleted since it was listed.
    if (found.failed()) return Skip(root_ + full_name, found);
    return Put(full_name, kind, listed, opened);
  }

  int Put(const std::string& name, Kind kind, kiv_stat status, const Opened& from) {
    status.mode = from.status.st_mode;  // As its owner has it now: it was listed some time ago.
    const std::string owner = std::to_string(from.status.st_uid);
    const std::string group = std::to_string(from.status.st_gid);
    // Without KIV_O_TRUNC: what a cut-off try has stored of a large file is not sent again.
    ar_item* item = nullptr;
    int result = archive_item_open(ar_, name, kind, KIV_O_RDWR | KIV_O_CREAT, &item);
    if (result < 0) return result;
    kiv_sys_result read;
    if (kind != kFolder) result = Fill(item, from, &read);
    if (result == 0) {
      result = archive_item_set_user_value(item, Attributes(status) + ' ' + owner + ' ' + group);
    }
    if (result == 0 && read.ok()) result = archive_item_complete(item);
    if (read.failed()) Skip(root_ + name, read);  // And `UndoHalves` takes back what is incomplete.
    return First(result, archive_item_close(item));
  }

  archive* ar_;
  std::string root_;  // For messages.
  std::vector<Folder> way_;
  ar_item_list last_;  // Stands on the first name of the last backup that we have not come to.
  int more_ = 0;       // Whether there is one.
};

}  // namespace

int StoreAll(archive* ar, const kiv_co_file& folder, const std::string& name) {
  return Walk(ar, name).Run(folder);
}
