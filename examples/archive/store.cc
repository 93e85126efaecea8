#include <libkiv_io/process.h>
#include <libvornik/item_list.h>
#include <libvornik/stream.h>
#include <limits.h>

#include <algorithm>
#include <vector>

#include "folder.h"

namespace {

// A longer path could not be made again.
constexpr size_t kLongestName = PATH_MAX - 100;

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

// Owner and group follow the attributes. Whatever changes them changes the ctime too.
bool IsSame(const ar_item_info& last, const kiv_stat& now) {
  return last.completed && last.user_value.starts_with(Attributes(now) + ' ');
}

// Each folder on the way down stays open while its entries are stored.
//
// The names go by the archive's order. In a folder's own order, looking up many of them reads the
// index again and again; so, one list of what the last backup has keeps pace with us.
class Walk {
 public:
  Walk(archive* ar, const std::string& root) : ar_(ar), root_(root) {}

  int Run(const kiv_co_file& root) {
    last_.show_incomplete = true;
    more_ = ar_item_list_start(ar_, &last_);
    int result = StoreFolder(root, "./", "/");
    while (result == 0 && !way_.empty()) result = Step(&way_.back());
    return result;
  }

 private:
  int Step(Folder* folder) {
    if (folder->entries.empty()) return way_.pop_back(), 0;
    const auto next = folder->entries.extract(folder->entries.begin());
    const std::string name = folder->name + next.key();
    if (name.size() > kLongestName) {
      return Skip(root_ + name, kiv_sys_result::failure(ENAMETOOLONG));
    }
    const kiv_co_file& opened = *folder->opened.file;
    return name.ends_with('/') ? StoreFolder(opened, next.key(), name)
                               : Store(opened, next.key(), name, next.mapped());
  }

  // Leaves `last` as it is if the last backup does not have the name.
  int Find(const std::string& name, ar_item_info* last) {
    while (more_ > 0 && last_.item.name < name) more_ = ar_item_list_next(&last_);
    if (more_ > 0 && last_.item.name == name) *last = last_.item;
    return std::min(more_, 0);
  }

  int StoreFolder(const kiv_co_file& above, const std::string& entry, const std::string& name) {
    ar_item_info last;
    if (int result = Find(name, &last)) return result;
    Folder folder;
    folder.name = name;
    // One crossing to the workers for the whole folder: each costs about as much as a small file.
    const kiv_sys_result listed =
        on_worker(kiv_pool::io, [&] { return Enter(above, entry, &folder); });
    if (listed.failed()) Skip(root_ + name, listed);
    way_.push_back(std::move(folder));
    const Folder& entered = way_.back();
    if (!entered.opened.file || IsSame(last, entered.status)) return 0;
    // It may have been a file when we began. In a restore, that would be in the way.
    const int deleted = archive_item_del(ar_, name.substr(0, name.size() - 1), /*recursive=*/false);
    if (deleted < 0 && deleted != AR_ERR_NOT_FOUND) return deleted;
    return Put(name, kFolder, entered.status, entered.opened);
  }

  int Store(const kiv_co_file& folder, const std::string& entry, const std::string& name,
            const kiv_stat& listed) {
    ar_item_info last;
    if (int result = Find(name, &last)) return result;
    if (IsSame(last, listed) && last.size == listed.size) return 0;

    const Kind kind = KindOf(listed.mode);
    Opened opened;
    const kiv_sys_result found =
        on_worker(kiv_pool::io, [&] { return Open(folder, entry, kind, &opened); });
    if (found.errno_value() == ENOENT) return 0;  // Deleted since it was listed.
    if (found.failed()) return Skip(root_ + name, found);
    return Put(name, kind, listed, opened);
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
  ar_item_list last_;  // What the last backup has; it keeps pace with us.
  int more_ = 0;
};

}  // namespace

int StoreAll(archive* ar, const kiv_co_file& folder, const std::string& name) {
  return Walk(ar, name).Run(folder);
}
