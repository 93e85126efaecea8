#include <fcntl.h>
#include <libkiv_io/process.h>
#include <libvornik/item_list.h>
#include <sys/stat.h>

#include <filesystem>
#include <iostream>
#include <vector>

#include "folder.h"

namespace {

// What the last backup has and the folder has no more. The counts are of files alone: folders that
// disks are mounted on are always there.
struct Gone {
  std::vector<std::string> names;
  size_t files = 0;
  size_t all_files = 0;  // With those that are there.
};

// Goes by the lists of the folders: a name alone may lead through a link, or be spelt otherwise on
// a disk that ignores case. `way` has those on the way to the last name; the next one is greater.
bool HasGone(const std::string& name, std::vector<Folder>* way) {
  while (way->size() > 1 && !name.starts_with(way->back().name)) way->pop_back();
  for (;;) {
    const Folder& folder = way->back();
    const size_t begin = folder.name.size();
    if (!folder.is_listed || name.size() <= begin) return false;
    const std::string entry = name.substr(begin, name.find('/', begin) - begin + 1);
    if (!folder.entries.contains(entry)) return true;
    if (name.size() == begin + entry.size()) return false;
    Folder below;
    below.name = folder.name + entry;
    (void)Enter(*folder.opened.file, entry, &below);  // A failure is told when it is stored.
    way->push_back(std::move(below));
  }
}

int FindGone(archive* ar, const kiv_co_file& root, Gone* gone) {
  ar_item_list list;
  list.show_incomplete = true;
  int more = archive_get_slice_cnt(ar) == 0 ? 0 : ar_item_list_start(ar, &list);
  std::vector<Folder> way(1);
  way[0].name = "/";
  (void)on_worker(kiv_pool::io, [&] { return Enter(root, "./", &way[0]); });
  while (more > 0) {
    std::vector<ar_item_info> some;  // Each crossing to the workers costs more than a look.
    for (; more > 0 && some.size() < 1000; more = ar_item_list_next(&list)) {
      some.push_back(std::move(list.item));
    }
    on_worker(kiv_pool::io, [&] {
      for (const ar_item_info& item : some) {
        const bool has_gone = HasGone(item.name, &way);
        if (has_gone) gone->names.push_back(item.name);
        if (item.type == kFile) ++gone->all_files, gone->files += has_gone;
      }
    });
  }
  return more;
}

bool HasFiles(const std::string& root) {
  return on_worker(kiv_pool::io, [&] {
    std::error_code failure;
    std::filesystem::recursive_directory_iterator entry(root, failure), end;
    for (; !failure && entry != end; entry.increment(failure)) {
      if (entry->symlink_status(failure).type() == std::filesystem::file_type::regular) return true;
    }
    return bool(failure);
  });
}

// The time of its creation tells a folder from that of another computer, and from the one that a
// disk is mounted on. Some file systems don't know it: then it is empty.
std::string TimeOfCreation(const kiv_co_file& folder) {
  struct statx now = {};
  statx(folder.descriptor(), "", AT_EMPTY_PATH, STATX_BTIME, &now);
  if (!(now.stx_mask & STATX_BTIME)) return "";
  return std::to_string(now.stx_btime.tv_sec * 1'000'000'000 + now.stx_btime.tv_nsec);
}

// Going on would soon lose the files of another computer, or of a disk that is away.
int Refuse(const std::string& folder, const Gone& gone, bool knows_time) {
  std::cerr << folder << ": nothing was stored. " << gone.files << " of the last backup's "
            << gone.all_files << " files are not here"
            << (knows_time ? ", and the folder is another one, or empty.\n" : ".\n")
            << "- Is the disk mounted?\n"
               "- Are they those of another computer or folder? Give this one an archive of its "
               "own, with a new name in ARCHIVE_NAME.\n"
               "- Do all names change each time? Back up the folder above, to its own archive.\n"
               "- Is all as it should be? Run \"backup-anyway\" once.\n";
  all_well = false;
  return 0;
}

// What was stored in part, before a crash or a failure to read, shows its last version again.
int UndoHalves(archive* ar) {
  ar_item_list list;
  list.show_incomplete = true;
  int more = ar_item_list_start(ar, &list);
  while (more > 0) {
    if (!list.item.completed) {
      ar_item* half = nullptr;
      more = archive_item_open(ar, list.item.name, list.item.type, KIV_O_RDWR, &half);
      if (more == 0) more = archive_item_undo(half);
    }
    if (more >= 0) more = ar_item_list_next(&list);
  }
  ar_item_list_release(&list);
  return more;
}

}  // namespace

int BackUp(archive* ar, const std::string& folder, bool anyway) {
  // It stays open until the end, and all is reached from there: so it may get another name.
  kiv_co_file_ptr opened;
  const kiv_sys_result found = kiv_co_file_open(folder, KIV_O_RDONLY, 0, opened);
  if (found.failed()) return Skip(folder, found);
  const std::string root = PathOf(*opened);
  std::error_code failure;
  const bool was_empty = std::filesystem::is_empty(root, failure);
  if (failure) return Skip(folder, kiv_sys_result::failure(failure.value()));

  Gone gone;
  if (int result = FindGone(ar, *opened, &gone)) return result;
  const std::string created = TimeOfCreation(*opened);
  const bool is_same = !created.empty() && created == archive_get_meta(ar, AR_META_RESOURCE_ID);
  if (gone.files > gone.all_files / 2 && !anyway && !(is_same && HasFiles(root))) {
    return Refuse(folder, gone, !created.empty());
  }
  if (int result = archive_set_meta(ar, AR_META_RESOURCE_ID, created.c_str())) return result;

  archive_set_dedup(ar, true);
  if (!archive_slice_unfinished(ar)) {  // else a crash has left one open, and we go on in it
    const uint8_t type = archive_get_slice_cnt(ar) == 0 ? AR_SLICE_FULL : AR_SLICE_INCREMENTAL;
    if (int result = archive_slice_create(ar, type)) return result;
  }
  for (const std::string& name : gone.names) {  // An incremental slice would go on showing them.
    if (int result = archive_item_del(ar, name, /*recursive=*/false)) return result;
  }
  if (int result = StoreAll(ar, *opened, folder)) return result;
  // So a share looks whose server has lost the disk.
  if (!was_empty && std::filesystem::is_empty(root, failure)) {
    std::cerr << folder
              << ": emptied before the backup was finished. The next one goes on from there.\n";
    all_well = false;
    return 0;
  }
  if (int result = UndoHalves(ar)) return result;
  if (int result = archive_slice_finish(ar)) return result;
  return archive_commit(ar);
}
