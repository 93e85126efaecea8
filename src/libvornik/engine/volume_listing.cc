// Which files are an archive's volumes: the listing of volumes.h.

#include <strings.h>

#include <algorithm>
#include <cstring>
#include <memory>

#include "libkiv_io/log.h"
#include "libvornik/engine/storage.h"
#include "libvornik/engine/volumes.h"

namespace {

// Telling a volume by its bytes

using Bytes = std::span<const uint8_t>;

constexpr size_t kSectorSize = 512;
constexpr size_t kLengthToLookAt = 16 * AR_PAGE_SIZE;

// An archive begins with its first header (archive/format/header.h), which stays there and names no
// earlier one. So does every copy of a volume 0. Only behind pages of many keys the first header
// lies further on, perhaps at the start of a later volume, and says so.
bool begins_an_archive(Bytes bytes) {
  constexpr size_t kFirstHeader = AR_PAGE_HEADER_SIZE + 408;
  constexpr uint64_t kOffsets[] = {0, UINT64_MAX};  // Of the first header, and of the one before.
  return bytes.size() >= kFirstHeader + sizeof kOffsets && bytes[1] == AR_PAGE_HDR &&
         std::memcmp(&bytes[AR_PAGE_HEADER_SIZE], "ARCH", 4) == 0 &&
         std::memcmp(&bytes[kFirstHeader], kOffsets, sizeof kOffsets) == 0;
}

// A crash may have torn the page, so its checksum says nothing.
bool begins_like_a_page(Bytes bytes) {
  const auto is_type = [](uint8_t type) {
    return (type >= AR_PAGE_HDR && type <= AR_PAGE_GOLOMB) || type == AR_PAGE_DATA;
  };
  return bytes[0] == AR_PAGE_MAGIC && (bytes.size() < 2 || is_type(bytes[1])) &&
         (bytes.size() < 3 || bytes[2] == 0);
}

// An empty file, a hole, or a page whose first sector was lost.
bool begins_with_zeros(Bytes bytes) {
  const Bytes sector = bytes.first(std::min(bytes.size(), kSectorSize));
  return std::all_of(sector.begin(), sector.end(), [](uint8_t byte) { return byte == 0; });
}

bool has_an_intact_page(Bytes bytes) {
  for (; bytes.size() >= AR_PAGE_SIZE; bytes = bytes.subspan(AR_PAGE_SIZE)) {
    if (ar_page_type_if_intact(bytes.data()) != AR_PAGE_NONE) return true;
  }
  return false;
}

// The part that begins at `offset`, or a failure of the storage.
int read_part(ar_io_file* file, uint64_t offset, std::vector<uint8_t>& part, ar_error* error) {
  part.resize(kLengthToLookAt);
  const int count = file->ops.pread(file, part.data(), part.size(), offset, error);
  part.resize(std::max(count, 0));
  return std::min(count, 0);
}

int holds_a_volume(ar_io_file* file, uint32_t index, ar_error* error) {
  std::vector<uint8_t> part;
  if (const int result = read_part(file, 0, part, error)) return result;
  if (begins_with_zeros(part)) return 1;
  if (index != 0 && begins_an_archive(part)) return 0;
  if (begins_like_a_page(part) || has_an_intact_page(part)) return 1;

  // Its beginning may be damaged, and its end hold the last commit.
  uint64_t size = 0;
  if (const int result = file->ops.get_file_size(file, &size, error); result < 0) return result;
  if (size <= kLengthToLookAt) return 0;
  const uint64_t end = size / AR_PAGE_SIZE * AR_PAGE_SIZE;
  if (const int result = read_part(file, end - kLengthToLookAt, part, error)) return result;
  return has_an_intact_page(part) ? 1 : 0;
}

// Listing

// What has the name of one of the archive's volumes: its KIV_S_IFMT bits, 0 if that is no such
// name, or an archive code.
int type_of_volume(ar_io* io, const kiv_dirent& listed, uint32_t* index, ar_error* error) {
  const std::string base = strip_index(listed.name, index).value_or(listed.name);
  const uint32_t type = listed.stat.mode & KIV_S_IFMT;
  const bool is_ours = base == io->name;
  if (is_ours && (type == KIV_S_IFREG || type == KIV_S_IFDIR)) return static_cast<int>(type);
  if (io->dir->ops.stat == nullptr || strcasecmp(base.c_str(), io->name.c_str()) != 0) return 0;

  // It is a link; or another archive's, unless the file system ignores case.
  kiv_stat status;
  ar_error details;
  const int found = io->dir->ops.stat(io->dir, add_index(io->name, *index), 0, &status, &details);
  if (found >= 0) return static_cast<int>(status.mode & KIV_S_IFMT);
  if (found == -KIV_ERR_NOT_FOUND) return 0;
  ar_error_test_and_set(error, &details);
  return ar_slot_error(found);
}

bool has_predecessor(ar_io* io, uint32_t index) {
  kiv_stat status;
  return index == 0 || io->dir->ops.stat == nullptr ||
         io->dir->ops.stat(io->dir, add_index(io->name, index - 1), 0, &status, nullptr) >= 0;
}

}  // namespace

int vol_is_made(ar_io* io, uint32_t index, ar_error* error) {
  const ar_vol* known = index != 0 ? vol_by_index(io, index) : nullptr;
  if (known != nullptr && known->file != nullptr) return 1;

  ar_io_file* file = nullptr;
  ar_error details;
  const std::string name = add_index(io->name, index);
  int result = io->dir->ops.open_file(io->dir, name, KIV_O_RDONLY, &file, &details);
  if (result >= 0) {
    result = holds_a_volume(file, index, &details);
    file->ops.close(file, nullptr);
  }
  if (result == -KIV_ERR_NOT_FOUND) return 0;
  // Somebody's copy may be his alone. A volume that we may not read is one that we would miss.
  if (result < 0 && ar_slot_error(result) == AR_ERR_ACCESS && !has_predecessor(io, index)) {
    result = 0;
  }
  if (result < 0) {
    ar_error_test_and_set(error, &details);
    return ar_slot_error(result);
  }
  if (result == 0) {
    kiv_log(KIV_LOG_INFO, "io#%u: \"%s\" is no volume of the archive", io->id,
            ar_io_path_of(io, name).c_str());
  }
  return result;
}

int vol_check_name(ar_io* io, const std::string& name, ar_error* error) {
  if (name == io->name) return 0;
  std::map<uint32_t, uint32_t> found;
  if (int rc = vol_enum_to_tree(io, &found, UINT32_MAX, error)) return rc;
  const uint32_t index = vol_get_index(name);
  const int made = found.contains(index) ? vol_is_made(io, index, error) : 0;
  if (made < 0) return made;
  if (made > 0) return 0;

  ar_error details = {.code = -KIV_ERR_INVALID_PARAMS,
                      .kind = AR_ERROR_KIND_KIV,
                      .message =
                          "A name with a hyphen and four or more digits at its end is that "
                          "of a volume, and there is no such volume of \"" +
                          io->name + "\"",
                      .path = ar_io_path_of(io, name),
                      .operation = "vol_check_name"};
  kiv_log(KIV_LOG_ERROR, "io#%u: can't use \"%s\" as an archive: %s", io->id, details.path.c_str(),
          details.message.c_str());
  ar_error_test_and_set(error, &details);
  return AR_ERR_INVALID_PARAMS;
}

int vol_enum_to_tree(ar_io* io, std::map<uint32_t, uint32_t>* found, uint32_t limit,
                     ar_error* error) {
  found->clear();
  if (!ar_io_is_multivolume(io)) return 0;
  ar_io_dir* dir = io->dir;
  kiv_dirent* entry = nullptr;
  int step = dir->ops.find_first(dir, 0, &entry, error);
  if (step < 0) return ar_slot_error(step);

  int type = 0;
  for (; step > 0; step = dir->ops.find_next(dir, entry, error)) {
    uint32_t index = 0;
    type = type_of_volume(io, *entry, &index, error);
    if (type < 0) break;
    if (type == KIV_S_IFREG || (type == KIV_S_IFDIR && index == 0)) found->emplace(index, type);
    if (found->size() > limit) found->erase(found->begin());
  }
  dir->ops.find_close(dir, entry);
  return type < 0 ? type : ar_slot_error(step);
}

int vol_enum(ar_io* io, std::vector<uint32_t>* indices, ar_error* error) {
  indices->clear();
  std::map<uint32_t, uint32_t> found;
  if (int rc = vol_enum_to_tree(io, &found, UINT32_MAX, error)) return rc;

  const auto first = found.find(0);
  if (io->mode == AR_MODE_READONLY && first != found.end() && first->second == KIV_S_IFDIR) {
    kiv_log(KIV_LOG_INFO, "io#%u: archive name corresponds to directory, opening as object storage",
            io->id);
    ar_io_set_features(io, io->features | AR_IO_OBJECT_STORAGE | AR_IO_UNLINK_WHILE_OPEN);
    *indices = {0};
    return 0;
  }
  while (!found.empty() && found.rbegin()->first != 0) {
    const int made = vol_is_made(io, found.rbegin()->first, error);
    if (made < 0) return made;
    if (made > 0) break;
    found.erase(std::prev(found.end()));
  }
  for (auto each = found.rbegin(); each != found.rend(); ++each) indices->push_back(each->first);
  return 0;
}
