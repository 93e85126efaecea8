#include <fcntl.h>
#include <libkiv_io/process.h>
#include <libvornik/item_list.h>
#include <libvornik/stream.h>
#include <limits.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <iostream>
#include <vector>

#include "folder.h"

namespace {

constexpr size_t kBlockSize = 4096;

bool IsZero(const char* bytes, size_t size) {
  return bytes[0] == 0 && memcmp(bytes, bytes + 1, size - 1) == 0;
}

// Leaves out blocks of zeros, with which a sparse file would fill the disk.
kiv_sys_result Write(kiv_co_file& file, const char* bytes, size_t size, uint64_t offset) {
  kiv_sys_result written;
  for (size_t begin = 0, end = 0; begin < size && written.ok(); begin = end += kBlockSize) {
    while (end < size && !IsZero(bytes + end, std::min(kBlockSize, size - end))) end += kBlockSize;
    const size_t count = std::min(end, size) - begin;
    if (count > 0) written = kiv_co_file_write(file, bytes + begin, count, offset + begin);
  }
  return written;
}

// Gives the archive's failure; `written` has that of the file.
int Extract(ar_item* item, kiv_co_file& file, kiv_sys_result* written) {
  const uint64_t size = archive_item_get_info(item)->size;
  std::vector<char> buffer(std::min<uint64_t>(size, 4 << 20));
  for (uint64_t offset = 0; offset < size && written->ok();) {
    const int count = archive_item_read_simple(item, 0, offset, buffer.data(), buffer.size());
    if (count < 0) return count;
    *written = Write(file, buffer.data(), count, offset);
    offset += count;
  }
  return 0;
}

int ReadTarget(archive* ar, const ar_item_info& info, std::string* target) {
  ar_item* item = archive_item_open_by_info(ar, &info);
  if (item == nullptr) return AR_ERR_TOO_MANY_FILES;
  target->resize(std::min<uint64_t>(info.size, PATH_MAX));
  const int count = archive_item_read_simple(item, 0, 0, target->data(), target->size());
  return First(std::min(count, 0), archive_item_close(item));
}

// Whoever could write to the archive may have chosen the name.
bool StaysInside(const std::string& name) {
  const bool is_plain = std::filesystem::path(name).lexically_normal().native() == name;
  return is_plain && name.starts_with('/') && name.find('\0') == std::string::npos;
}

// Whether the other files would fail too, each after minutes. One that is damaged stops no other.
bool ConcernsAll(int failure) {
  return failure == AR_ERR_NET_TIMEOUT || failure == AR_ERR_NET_FAILED ||
         failure == AR_ERR_LOCKED || failure == AR_ERR_CHANGED || failure == AR_ERR_CANCELED;
}

struct FolderOrLink {
  std::string name;
  Kind kind;
  std::string user_value;
  std::string target;
};

// Makes all in a folder that is new, open, and closed to others: there nobody can put a link in its
// way, and what has the folder's name meanwhile doesn't matter.
class Restoring {
 public:
  Restoring(archive* ar, const kiv_co_file& folder, const std::string& name)
      : ar_(ar), root_(PathOf(folder)), folder_(name) {}

  int Run(uint32_t slice_id) {
    ar_item_list list;
    list.slice_id = slice_id;
    list.show_last_complete_version = true;  // Of a file that an unfinished backup has in part.
    int result = 0;
    int more = ar_item_list_start(ar_, &list);
    for (; more > 0; more = ar_item_list_next(&list)) {
      const int restored = Restore(list.item);
      if (restored < 0) std::cerr << list.item.name << ": " << ar_strerror(restored) << '\n';
      result = First(result, restored);
      if (ConcernsAll(restored)) {
        std::cerr << "No later file was restored. Try again, into another folder.\n";
        break;
      }
    }
    // From the last name to the first: so no file goes through a link, and a closed folder closes,
    // and gets its time, after all is in it.
    on_worker(kiv_pool::io, [&] {
      std::error_code ignored;                   // A later call fails too.
      for (const FolderOrLink& each : later_) {  // Folders are there before the first link.
        std::filesystem::create_directories(std::filesystem::path(root_ + each.name).parent_path(),
                                            ignored);
      }
      for (; !later_.empty(); later_.pop_back()) Make(later_.back());
    });
    return First(result, more);
  }

 private:
  int Restore(const ar_item_info& info) {
    if (!StaysInside(info.name)) return AR_ERR_CORRUPTED;
    if (info.type == kFile) return RestoreFile(info);
    FolderOrLink item = {info.name, Kind(info.type), info.user_value, ""};
    const int result = info.type == kLink ? ReadTarget(ar_, info, &item.target) : 0;
    if (result == 0) later_.push_back(std::move(item));
    return result;
  }

  // Each of its crossings to the workers costs about as much as a small file.
  int RestoreFile(const ar_item_info& info) {
    const std::string path = root_ + info.name;
    std::error_code ignored;  // The next call fails too.
    kiv_co_file_ptr file;
    kiv_sys_result written = on_worker(kiv_pool::io, [&] {
      std::filesystem::create_directories(std::filesystem::path(path).parent_path(), ignored);
      return kiv_co_file_open(path, KIV_O_WRONLY | KIV_O_CREAT | KIV_O_EXCL, 0600, file);
    });
    if (written.failed()) return Skip(folder_ + info.name, written);

    ar_item* item = archive_item_open_by_info(ar_, &info);
    int result = item == nullptr ? AR_ERR_TOO_MANY_FILES : Extract(item, *file, &written);
    if (item != nullptr) result = First(result, archive_item_close(item));
    const kiv_sys_result ended = on_worker(kiv_pool::io, [&] {
      const int sized = ftruncate(file->descriptor(), info.size);
      const int closed = close(kiv_co_file_release_fd(std::move(file)));
      if (written.ok()) written = kiv_sys_result::of_call(sized | closed);
      if (result == 0 && written.ok()) return GiveBack(path.c_str(), kFile, info.user_value);
      std::filesystem::remove(path, ignored);  // Half a file must not pass for a whole one.
      return written;
    });
    return ended.failed() ? First(result, Skip(folder_ + info.name, ended)) : result;
  }

  void Make(const FolderOrLink& item) {
    const std::string path = root_ + item.name;
    std::error_code failure;
    if (item.kind == kLink) std::filesystem::create_symlink(item.target, path, failure);
    const kiv_sys_result made = failure ? kiv_sys_result::failure(failure.value())
                                        : GiveBack(path.c_str(), item.kind, item.user_value);
    if (made.failed()) Skip(folder_ + item.name, made);
  }

  archive* ar_;
  std::string root_;
  std::string folder_;               // For messages.
  std::vector<FolderOrLink> later_;  // After all files.
};

int Choose(archive* ar, const char* number, ar_slice* slice) {
  if (number != nullptr) {
    const int result = archive_slice_query(ar, strtoul(number, nullptr, 10), slice);
    if (result == 0 && std::to_string(slice->id) == number) return 0;
    std::cerr << "There is no backup " << number << ". \"list\" shows them all.\n";
    return First(result, AR_ERR_NOT_FOUND);
  }
  const int result = ar_slice_last(ar, slice, /*also_open=*/false, /*full_only=*/false);
  if (result != AR_ERR_NOT_FOUND) return result;
  std::cerr << "No backup was ever finished.\n";
  return ar_slice_last(ar, slice, /*also_open=*/true, /*full_only=*/false);
}

kiv_sys_result MakeFolder(const std::string& path, kiv_co_file_ptr* opened) {
  const kiv_sys_result made = kiv_sync_mkdir(path, 0700);
  if (made.failed()) return made;
  const int descriptor = open(path.c_str(), O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC);
  if (descriptor < 0) return kiv_sys_result::failure(errno);
  *opened = kiv_co_file_alloc_regular(descriptor);
  // Somebody may have put a folder of his own in its place: root takes it from him.
  if (fchown(descriptor, geteuid(), -1) == 0) fchmod(descriptor, 0700);
  std::error_code failure;
  const bool is_empty = std::filesystem::is_empty(PathOf(**opened), failure);
  return is_empty ? KIV_OK : kiv_sys_result::failure(ENOTEMPTY);
}

}  // namespace

int Restore(archive* ar, std::string folder, const char* number) {
  ar_slice slice;
  if (int result = Choose(ar, number, &slice)) return result;
  if (slice.unfinished) {
    std::cerr << "Backup " << slice.id
              << " was not finished. Only what it had stored can be restored.\n";
    all_well = false;
  }
  while (folder.ends_with('/')) folder.pop_back();  // With a slash, a link would be followed.
  kiv_co_file_ptr opened;
  const kiv_sys_result made = MakeFolder(folder, &opened);
  return made.failed() ? Skip(folder, made) : Restoring(ar, *opened, folder).Run(slice.id);
}
