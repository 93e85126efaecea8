// archive backup|restore|verify|prune FOLDER STORE [CERTIFICATE AUTHORITIES]
//
// Keeps backups of the files in FOLDER in an archive, encrypted with the password in
// ARCHIVE_PASSWORD. STORE is a folder outside of it or, with a certificate and a file of
// authorities, the HOST:PORT of the storage service. "restore" makes FOLDER anew, as the last
// backup has it; "verify" tells whether all backups can be read; "prune" keeps ten of them,
// and "prune-to-last" one, for when they need more room than there is.
//
// Computers and folders that share a STORE each need an archive of their own: name it in
// ARCHIVE_NAME, which is "files" by default. A backup that seems to be of a wrong folder stores
// nothing; "backup-anyway" does.

#include <fcntl.h>
#include <libkiv_io/listing.h>
#include <libkiv_io/log.h>
#include <liborvel_client/auth.h>
#include <libvornik/encryption.h>
#include <libvornik/item_list.h>
#include <libvornik/local.h>
#include <libvornik/orvel.h>
#include <libvornik/slice.h>
#include <libvornik/stream.h>
#include <libvornik/upkeep.h>
#include <sys/stat.h>

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <iostream>
#include <map>
#include <string>
#include <vector>

bool all_well = true;  // With the files outside the archive.

// The first failure is the one that counts.
int First(int result, int later) { return result < 0 ? result : later; }

// One bad file stops no backup, but it is told, and the program fails in the end.
int Skip(const std::string& path, kiv_sys_result failure) {
  std::cerr << path << ": " << failure.text() << '\n';
  all_well = false;
  return 0;
}

bool IsOfType(const kiv_stat& status, uint32_t type) { return (status.mode & KIV_S_IFMT) == type; }

// Opening

int OpenService(const char* host, const char* certificate, const char* authorities, ar_io_dir** dir,
                ar_error* error) {
  orvel_client* client = orvel_client_alloc();
  orvel_client_set_host(client, host);
  orvel_client_set_ca_file(client, authorities);
  orvel_client_set_ident(client, "example", 1, 0, 0);
  int result = orvel_client_load_auth_from_pem_file(client, certificate);
  if (result < 0) error->path = certificate, error->message = kiv_strerror(result);
  if (result == 0) result = ar_io_open_orvel_dir_cl(client, "/1", dir, error);
  orvel_client_put(client);  // The directory has a reference of its own.
  return result;
}

int Unlock(archive* ar, const char* password) {
  archive_encr_set_engine(ar, get_openssl_engine());
  if (archive_encr_get_alg(ar) != AR_ENCR_NONE) {
    return archive_encr_use_passwd(ar, "owner", password, /*verify=*/true);
  }
  if (int result = archive_encr_set_alg(ar, AR_ENCR_AES_256_GCM)) return result;
  return archive_encr_set_passwd(ar, "owner", password);
}

// Backing up

// Copies `size` bytes, or up to the end if the file has become shorter. Gives the archive's
// failure; that of the file is in `read`.
int Fill(ar_item* item, kiv_co_file& file, uint64_t size, kiv_sys_result* read) {
  ar_stream* stream = nullptr;
  int result = archive_item_get_write_stream(item, 0, &stream);
  if (result < 0) return result;
  std::vector<char> buffer(std::min<uint64_t>(size, 4 << 20));
  uint64_t offset = 0;
  for (; result == 0 && offset < size; offset += read->count()) {
    const size_t wanted = std::min<uint64_t>(size - offset, buffer.size());
    *read = kiv_co_file_read(file, buffer.data(), wanted, offset);
    if (read->count() == 0) break;
    result = archive_stream_write(stream, offset, buffer.data(), read->count(), 0);
  }
  if (result == 0) result = archive_stream_truncate(stream, offset);
  return First(result, archive_stream_close(stream));
}

struct Found {
  kiv_stat status;
  kiv_stat folder;  // That it was found in.
};

// Whether the path still leads to this folder.
bool IsStill(const kiv_stat& folder, const std::string& path) {
  kiv_stat now;
  const kiv_sys_result found =
      on_worker(kiv_pool::io, [&] { return kiv_sync_stat(path + '/', 0, now); });
  return found.ok() && now.device == folder.device && now.inode == folder.inode;
}

int Store(archive* ar, const std::string& path, const std::string& name, const Found& found) {
  const kiv_stat& listed = found.status;
  char about[100];
  snprintf(about, sizeof about, "%o %ju %ju", listed.mode & 0777, listed.mtime_us, listed.ctime_us);
  ar_item_info last;
  const int known = archive_item_query_info(ar, name, AR_LATEST_SLICE, &last);
  if (known < 0) return known;
  if (last.completed && last.size == listed.size && last.user_value == about) return 0;

  kiv_co_file_ptr file;
  kiv_sys_result read = kiv_co_file_open(path, KIV_O_RDONLY, 0, file);
  struct stat now = {};  // It may have been listed hours ago.
  if (read.ok()) read = kiv_sys_result::of_call(fstat(file->descriptor(), &now));
  if (read.errno_value() == ENOENT && IsStill(found.folder, path.substr(0, path.rfind('/')))) {
    return 0;  // Deleted since it was listed.
  }
  if (read.failed()) return Skip(path, read);
  // Without KIV_O_TRUNC: what a try that was cut off has stored of a large file is not sent again.
  ar_item* item = nullptr;
  if (int result = archive_item_open(ar, name, 0, KIV_O_RDWR | KIV_O_CREAT, &item)) return result;
  int result = Fill(item, *file, now.st_size, &read);
  if (result == 0) result = archive_item_set_user_value(item, about);
  if (result == 0 && read.ok()) result = archive_item_complete(item);
  if (read.failed()) Skip(path, read);  // And `UndoHalves` takes back what is incomplete.
  return First(result, archive_item_close(item));
}

// Adds what is in the folder; names of folders end with a slash.
kiv_sys_result List(const std::string& root, const std::string& folder,
                    std::map<std::string, Found>* names) {
  // One crossing to the workers for the whole folder: each costs about as much as a small file.
  return on_worker(kiv_pool::io, [&] {
    kiv_stat own;
    kiv_dirent_ptr entry;
    kiv_sys_result more = kiv_sync_stat(root + folder, 0, own);
    if (more.ok()) more = kiv_dirent_first(root + folder, KIV_DIRENT_STAT, entry);
    for (; more.count() > 0; more = kiv_dirent_next(*entry)) {
      const std::string name = folder + entry->name;
      if (IsOfType(entry->stat, KIV_S_IFDIR)) names->insert({name + '/', {entry->stat, own}});
      if (IsOfType(entry->stat, KIV_S_IFREG)) names->insert({name, {entry->stat, own}});
    }
    return more;
  });
}

// Goes by the order of the names, which the map keeps, and the archive too: in a folder's own
// order, looking up many files reads the index again and again.
int StoreAll(archive* ar, const std::string& root) {
  std::map<std::string, Found> left = {{"/", {}}};
  while (!left.empty()) {
    const auto next = left.extract(left.begin());
    const std::string& name = next.key();
    if (!name.ends_with('/')) {
      if (int result = Store(ar, root + name, name, next.mapped())) return result;
    } else if (const kiv_sys_result listed = List(root, name, &left); listed.failed()) {
      Skip(root + name, listed);
    }
  }
  return 0;
}

// Whether no file of ours has this name any more. One that is behind a link has another.
bool HasGone(const std::string& root, const std::string& name) {
  for (size_t end = 0; end != std::string::npos;) {
    end = name.find('/', end + 1);
    kiv_stat now;
    const kiv_sys_result found = kiv_sync_stat(root + name.substr(0, end), KIV_STAT_NOFOLLOW, now);
    if (found.failed()) return found.errno_value() == ENOENT || found.errno_value() == ENOTDIR;
    if (!IsOfType(now, end == std::string::npos ? KIV_S_IFREG : KIV_S_IFDIR)) return true;
  }
  return false;
}

// Finds what the last backup has and the folder has no more. `all` counts what the backup has.
int FindGone(archive* ar, const std::string& root, std::vector<std::string>* gone, size_t* all) {
  ar_item_list list;
  list.show_incomplete = true;
  int more = archive_get_slice_cnt(ar) == 0 ? 0 : ar_item_list_start(ar, &list);
  for (; more > 0; more = ar_item_list_next(&list), ++*all) {
    const std::string& name = list.item.name;
    if (on_worker(kiv_pool::io, [&] { return HasGone(root, name); })) gone->push_back(name);
  }
  return more;
}

// What was stored in part, before a crash or a failure to read, shows its last version again.
int UndoHalves(archive* ar) {
  ar_item_list list;
  list.show_incomplete = true;
  int more = ar_item_list_start(ar, &list);
  while (more > 0) {
    if (!list.item.completed) {
      ar_item* half = nullptr;
      more = archive_item_open(ar, list.item.name, 0, KIV_O_RDWR, &half);
      if (more == 0) more = archive_item_undo(half);
    }
    if (more >= 0) more = ar_item_list_next(&list);
  }
  ar_item_list_release(&list);
  return more;
}

bool HasFiles(const std::string& root) {
  std::map<std::string, Found> left = {{"/", {}}};
  while (!left.empty()) {
    const std::string name = left.extract(left.begin()).key();
    if (!name.ends_with('/') || List(root, name, &left).failed()) return true;
  }
  return false;
}

// Going on would soon lose the files of another computer, or of a disk that is away.
int Refuse(const std::string& folder, size_t gone, size_t all, bool knows_time) {
  std::cerr << folder << ": nothing was stored. " << gone << " of the last backup's " << all
            << " files are not here"
            << (knows_time ? ", and the folder is another one, or empty.\n" : ".\n")
            << "- Is the disk mounted?\n"
               "- Are they those of another computer or folder? Give this one an archive of its "
               "own, with a new name in ARCHIVE_NAME.\n"
               "- Do all names change each time? Back up the folder above, to its own archive.\n"
               "- Is all as it should be? Run \"backup-anyway\" once.\n";
  all_well = false;
  return 0;
}

int BackUp(archive* ar, const std::string& folder, bool anyway) {
  kiv_co_file_ptr opened;  // Until the end, so that no other folder can pass for it.
  kiv_stat top;
  kiv_sys_result found = kiv_co_file_open(folder + '/', KIV_O_RDONLY, 0, opened);
  if (found.ok()) found = kiv_co_file_fstat(opened->descriptor(), top);
  if (found.failed()) return Skip(folder, found);
  std::error_code ignored;
  const bool was_empty = std::filesystem::is_empty(folder, ignored);
  // The time of its creation tells a folder from that of another computer, and from the one that a
  // disk is mounted on. Some file systems don't know it.
  struct statx now = {};
  statx(opened->descriptor(), "", AT_EMPTY_PATH, STATX_BTIME, &now);
  std::string created;
  if (now.stx_mask & STATX_BTIME) {
    created = std::to_string(now.stx_btime.tv_sec * 1'000'000'000 + now.stx_btime.tv_nsec);
  }
  std::vector<std::string> gone;
  size_t all = 0;
  if (int result = FindGone(ar, folder, &gone, &all)) return result;
  const bool is_same = !created.empty() && created == archive_get_meta(ar, AR_META_RESOURCE_ID);
  if (gone.size() > all / 2 && !anyway && !(is_same && HasFiles(folder))) {
    return Refuse(folder, gone.size(), all, !created.empty());
  }
  if (int result = archive_set_meta(ar, AR_META_RESOURCE_ID, created.c_str())) return result;

  archive_set_dedup(ar, true);
  if (!archive_slice_unfinished(ar)) {  // else a crash has left one open, and we go on in it
    const uint8_t type = archive_get_slice_cnt(ar) == 0 ? AR_SLICE_FULL : AR_SLICE_INCREMENTAL;
    if (int result = archive_slice_create(ar, type)) return result;
  }
  for (const std::string& name : gone) {  // An incremental slice would go on showing them.
    if (int result = archive_item_del(ar, name, /*recursive=*/false)) return result;
  }
  if (int result = StoreAll(ar, folder)) return result;
  // Files may go meanwhile, but not with their disk. A share whose server has lost it seems empty.
  if (!IsStill(top, folder) || (!was_empty && std::filesystem::is_empty(folder, ignored))) {
    std::cerr << folder
              << ": unmounted, replaced or emptied before the backup was finished. "
                 "The next one goes on from there.\n";
    all_well = false;
    return 0;
  }
  if (int result = UndoHalves(ar)) return result;
  if (int result = archive_slice_finish(ar)) return result;
  return archive_commit(ar);
}

// Restoring

// Gives the archive's failure; `written` has that of the file.
int Extract(ar_item* item, kiv_co_file& file, kiv_sys_result* written) {
  const ar_item_info& info = *archive_item_get_info(item);
  std::vector<char> buffer(std::min<uint64_t>(info.size, 4 << 20));
  for (uint64_t offset = 0; offset < info.size && written->ok(); offset += written->count()) {
    const int count = archive_item_read_simple(item, 0, offset, buffer.data(), buffer.size());
    if (count < 0) return count;
    *written = kiv_co_file_write(file, buffer.data(), count, offset);
  }
  unsigned mode = 0600;
  uintmax_t mtime_us = 0;
  sscanf(info.user_value.c_str(), "%o %ju", &mode, &mtime_us);
  const timespec time = {time_t(mtime_us / 1'000'000), long(mtime_us % 1'000'000 * 1000)};
  const timespec times[] = {time, time};
  const int changed = futimens(file.descriptor(), times) | fchmod(file.descriptor(), mode);
  if (written->ok()) *written = kiv_sys_result::of_call(changed);
  return 0;
}

int Restore(archive* ar, const std::string& path, const ar_item_info& info) {
  if (("/" + info.name + "/").find("/../") != std::string::npos) return AR_ERR_CORRUPTED;
  std::error_code ignored;  // The next call fails too.
  std::filesystem::create_directories(std::filesystem::path(path).parent_path(), ignored);
  kiv_co_file_ptr file;
  const uint32_t flags = KIV_O_WRONLY | KIV_O_CREAT | KIV_O_EXCL;
  kiv_sys_result written = kiv_co_file_open(path, flags, 0600, file);
  if (written.failed()) return Skip(path, written);

  ar_item* item = archive_item_open_by_info(ar, &info);
  if (item == nullptr) return AR_ERR_TOO_MANY_FILES;
  int result = Extract(item, *file, &written);
  result = First(result, archive_item_close(item));
  const kiv_sys_result closed = kiv_co_file_close(std::move(file));
  if (written.ok()) written = closed;
  if (written.failed()) Skip(path, written);
  // Half a file must not pass for a whole one.
  if (result < 0 || written.failed()) std::filesystem::remove(path, ignored);
  return result;
}

// Whether the other files would fail too, each after minutes. One that is damaged stops no other.
bool ConcernsAll(int failure) {
  return failure == AR_ERR_NET_TIMEOUT || failure == AR_ERR_NET_FAILED ||
         failure == AR_ERR_LOCKED || failure == AR_ERR_CHANGED;
}

int RestoreAll(archive* ar, const std::string& root) {
  // Nobody else can put a link into a new folder of ours, through which we would write elsewhere.
  const kiv_sys_result made = kiv_sync_mkdir(root, 0700);
  if (made.failed()) return Skip(root, made);
  ar_slice slice;
  int result = ar_slice_last(ar, &slice, /*also_open=*/false, /*full_only=*/false);
  if (result == AR_ERR_NOT_FOUND) {
    result = ar_slice_last(ar, &slice, /*also_open=*/true, /*full_only=*/false);
    std::cerr
        << "No backup was ever finished. Only what the first one had stored can be restored.\n";
    all_well = false;
  }
  if (result < 0) return result;
  ar_item_list list;
  list.slice_id = slice.id;
  int more = ar_item_list_start(ar, &list);
  for (; more > 0; more = ar_item_list_next(&list)) {
    const int restored = Restore(ar, root + list.item.name, list.item);
    if (restored < 0) std::cerr << list.item.name << ": " << ar_strerror(restored) << '\n';
    result = First(result, restored);
    if (ConcernsAll(restored)) {
      std::cerr << "No later file was restored. Try again, into another folder.\n";
      break;
    }
  }
  ar_item_list_release(&list);
  return First(result, more);
}

// Looking after it

int Verify(archive* ar) {
  kiv_set_log_handler([](int level, std::string_view line) {  // It names the damaged files.
    if (level == KIV_LOG_ERROR) std::cerr << line << '\n';
  });
  const int trees = archive_validate_trees(KIV_LOG_ERROR, ar, nullptr);
  return First(trees, archive_validate_segments(KIV_LOG_ERROR, ar, /*slice_id=*/0, nullptr));
}

int Prune(archive* ar, uint32_t kept) {
  if (archive_slice_unfinished(ar)) {  // It is in the way, but must not begin anew for nothing.
    if (archive_get_slice_cnt(ar) <= kept + 1) return 0;
    ar_slice open;
    int result = ar_slice_last(ar, &open, /*also_open=*/true, /*full_only=*/false);
    if (result == 0) result = archive_slice_rm(ar, open.id, nullptr);
    if (result < 0) return result;
  }
  ar_slice_list list;
  int more = ar_slice_list_start(ar, &list);
  while (more > 0 && archive_get_slice_cnt(ar) > kept) {
    more = archive_slice_rm(ar, list.slice.id, nullptr);
    if (more == 0) more = ar_slice_list_next(&list);
  }
  ar_slice_list_release(&list);
  return more < 0 ? more : 0;
}

int Work(archive* ar, const std::string& what, const std::string& folder) {
  if (what == "backup") return BackUp(ar, folder, /*anyway=*/false);
  if (what == "backup-anyway") return BackUp(ar, folder, /*anyway=*/true);
  if (what == "restore") return RestoreAll(ar, folder);
  if (what == "verify") return Verify(ar);
  if (what == "prune") return Prune(ar, 10);
  return what == "prune-to-last" ? Prune(ar, 1) : AR_ERR_INVALID_PARAMS;
}

int Run(const std::string& what, char** arguments, const char* password, ar_error* error) {
  ar_io_dir* dir = nullptr;
  const int failure = arguments[2] == nullptr
                          ? ar_io_open_local_dir(arguments[1], nullptr, &dir, error)
                          : OpenService(arguments[1], arguments[2], arguments[3], &dir, error);
  if (failure < 0) return ar_kiv_error(-failure);

  archive_set_memory_limits({.page_cache = 16 << 20});
  archive* ar = archive_alloc();
  archive_set_plain_sort(ar);  // With paths for names, a backslash would have to be doubled.
  archive_set_autocommit_params(ar, 16 << 20, /*delay_ms=*/30'000, 0);
  const bool backs_up = what.starts_with("backup");
  uint32_t mode = backs_up || what.starts_with("prune") ? AR_MODE_APPEND : AR_MODE_READONLY;
  if (backs_up) mode |= AR_OPEN_CREATE;
  const char* name = std::getenv("ARCHIVE_NAME");
  int result = archive_open(ar, dir, std::string(name ? name : "files") + ".qmrf", mode, error);
  if (result == 0) {
    result = Unlock(ar, password);
    if (result == 0) result = Work(ar, what, arguments[0]);
    result = First(result, archive_close(ar, error));
  }
  archive_free(ar);
  ar_io_dir_put(dir);
  return result;
}

int main(int argc, char** argv) {
  const char* password = std::getenv("ARCHIVE_PASSWORD");
  if ((argc != 4 && argc != 6) || password == nullptr) {
    std::cerr << "usage: ARCHIVE_PASSWORD=... [ARCHIVE_NAME=...] archive "
                 "backup|backup-anyway|restore|verify|prune|prune-to-last FOLDER STORE "
                 "[CERTIFICATE AUTHORITIES]\n";
    return 2;
  }
  kiv_process process;
  if (kiv_process_start(process, "example") != 0) return 1;
  ar_error error;
  const auto run = [&] { return Run(argv[1], argv + 2, password, &error); };
  int result = run_in(process, run);
  if (result == AR_ERR_NO_SPACE) {  // The close has given back what was unused: it may be enough.
    ar_error_init(&error);
    result = run_in(process, run);
  }
  if (result == AR_ERR_NO_SPACE) error.message += ". Make room, or run \"prune-to-last\"";
  if (result == AR_ERR_PASSWORD_REQUIRED) error.message = "ARCHIVE_PASSWORD is wrong";
  if (result < 0) {
    std::cerr << argv[3] << ": " << ar_strerror(result) << ' ' << error.path << ' ' << error.message
              << '\n';
  }
  return result == 0 && all_well ? 0 : 1;
}
