// Which files are an archive's volumes: the listing of volumes.h.

#include <strings.h>

#include <algorithm>
#include <optional>
#include <set>
#include <utility>

#include "libkiv_io/log.h"
#include "libvornik/engine/idle_files.h"
#include "libvornik/engine/storage.h"
#include "libvornik/engine/volume_bytes.h"
#include "libvornik/engine/volume_identity.h"
#include "libvornik/engine/volumes.h"

namespace {

bool has_predecessor(ar_io* io, uint32_t index) {
  if (index == 0 || io->dir->ops.stat == nullptr) return true;
  kiv_stat status;
  const std::string name = add_index(io->name, index - 1);
  return io->dir->ops.stat(io->dir, name, 0, &status, nullptr) != -KIV_ERR_NOT_FOUND;
}

// Whether a file system that ignores case might take both for one name. How it treats other letters
// than ASCII, only it can tell.
bool may_be_same(const std::string& a, const std::string& b) {
  const auto is_plain = [](const std::string& name) {
    return std::all_of(name.begin(), name.end(), [](char c) { return (c & 0x80) == 0; });
  };
  return strcasecmp(a.c_str(), b.c_str()) == 0 || (!is_plain(a) && !is_plain(b));
}

// What has the name of one of the archive's volumes: its KIV_S_IFMT bits, 0 if that is no such
// name, or an archive code. `asked` are the indices that the file system was asked about: its
// answer is the same for each name that might have one.
int type_of_volume(ar_io* io, const kiv_dirent& listed, std::set<uint32_t>& asked, uint32_t* index,
                   ar_error* error) {
  const std::string base = strip_index(listed.name, index).value_or(listed.name);
  const uint32_t type = listed.stat.mode & KIV_S_IFMT;
  const bool is_ours = base == io->name;
  if (is_ours && (type == KIV_S_IFREG || type == KIV_S_IFDIR)) return static_cast<int>(type);
  if (io->dir->ops.stat == nullptr || !may_be_same(base, io->name)) return 0;
  if (!asked.insert(*index).second) return 0;

  // It is a link; or another archive's, unless the file system ignores case.
  kiv_stat status;
  ar_error details;
  const int found = io->dir->ops.stat(io->dir, add_index(io->name, *index), 0, &status, &details);
  if (found >= 0) return static_cast<int>(status.mode & KIV_S_IFMT);
  // A link that cannot be followed is a volume that we would miss only where one could be.
  if (found == -KIV_ERR_NOT_FOUND || !has_predecessor(io, *index)) return 0;
  ar_error_test_and_set(error, &details);
  return ar_slot_error(found);
}

// What `look` says of a volume's file, or a runtime error.
template <class Look>
int look_into(ar_io* io, uint32_t index, ar_error* error, Look look) {
  ar_io_file* file = nullptr;
  const std::string name = add_index(io->name, index);
  int result = ar_idle_files_make_room(error, [&](ar_error* details) {
    return io->dir->ops.open_file(io->dir, name, KIV_O_RDONLY, &file, details);
  });
  if (result < 0) return result;
  result = look(file);
  file->ops.close(file, nullptr);
  return result;
}

// What a file with a volume's name is, or a failure.
enum verdict {
  kNoVolume,
  kVolume,
  kFollower,  // One if the file before it is one: a crash has left it without commit information.
};

std::optional<ar_vol_uuid> read_uuid(ar_io* io) {
  // Another user may have put an archive of his own under the name since we have opened ours.
  const ar_vol* first = vol_by_index(io, 0);
  if (first != nullptr && first->file != nullptr) return vol_read_uuid(first->file);
  std::optional<ar_vol_uuid> uuid;
  look_into(io, 0, nullptr, [&](auto* file) {
    uuid = vol_read_uuid(file);
    return 0;
  });
  return uuid;
}

// What begins like a volume may be a copy of another one, or have stayed behind when an archive of
// the same name was moved away.
int judge(ar_io* io, uint32_t index, const std::optional<ar_vol_uuid>& uuid, ar_error* error) {
  if (const int made = vol_is_made(io, index, error); made <= 0) return made;
  ar_error details;
  const int result = look_into(io, index, &details, [&](auto* file) {
    return vol_find_writer(file, index, uuid, &details);
  });
  if (result == -KIV_ERR_NOT_FOUND) return kNoVolume;
  if (result < 0) {
    ar_error_test_and_set(error, &details);
    return ar_slot_error(result);
  }
  if (result == kThisArchive || result == kUnknownWriter) return kVolume;
  // What a crash leaves follows the other volumes, and of those volume 0 may have been taken away.
  if (result == kNoWriter && (index == 1 || has_predecessor(io, index))) return kFollower;
  kiv_log(KIV_LOG_INFO, "io#%u: \"%s\" was not written as this volume of the archive", io->id,
          ar_io_path_of(io, add_index(io->name, index)).c_str());
  return kNoVolume;
}

// The highest volume among files with such names, given from the highest down; 0 if there is none.
int find_highest(ar_io* io, const std::vector<uint32_t>& indices, bool has_first, uint32_t* highest,
                 ar_error* error) {
  *highest = 0;
  if (indices.empty()) return 0;
  const std::optional<ar_vol_uuid> uuid = read_uuid(io);
  // A writer makes its volumes one after the other, so nothing that a crash has left lies behind a
  // gap. Without volume 0, others may be missing too.
  uint32_t expected = 0;
  for (const uint32_t index : indices) {
    const int verdict = judge(io, index, uuid, error);
    if (verdict < 0) return verdict;
    if (has_first && (verdict == kNoVolume || index != expected)) *highest = 0;
    if (verdict != kNoVolume && *highest == 0) *highest = index;
    if (verdict == kVolume) return 0;
    expected = index - 1;
  }
  if (has_first && expected != 0) *highest = 0;
  return 0;
}

int list_names(ar_io* io, std::map<uint32_t, uint32_t>* found, ar_error* error) {
  if (const int rc = vol_enum_to_tree(io, found, UINT32_MAX, error)) return rc;
  const auto first = found->find(0);
  if (io->mode != AR_MODE_READONLY || first == found->end() || first->second != KIV_S_IFDIR) {
    return 0;
  }
  kiv_log(KIV_LOG_INFO, "io#%u: archive name corresponds to directory, opening as object storage",
          io->id);
  ar_io_set_features(io, io->features | AR_IO_OBJECT_STORAGE | AR_IO_UNLINK_WHILE_OPEN);
  *found = {*first};
  return 0;
}

// An empty one may only have been made to be locked, where the first volumes were taken away.
bool is_first_empty(ar_io* io) {
  uint64_t size = 1;
  look_into(io, 0, nullptr,
            [&](auto* file) { return file->ops.get_file_size(file, &size, nullptr); });
  return size == 0;
}

int keep_volumes(ar_io* io, std::map<uint32_t, uint32_t>& found, std::vector<uint32_t>* indices,
                 ar_error* error) {
  const bool has_first = found.erase(0) != 0;
  for (auto each = found.rbegin(); each != found.rend(); ++each) indices->push_back(each->first);
  uint32_t highest = 0;
  const bool has_start = has_first && !(indices->empty() || is_first_empty(io));
  const int result = find_highest(io, *indices, has_start, &highest, error);
  std::erase_if(*indices, [&](uint32_t index) { return index > highest; });
  if (has_first) indices->push_back(0);
  return result;
}

}  // namespace

int vol_is_made(ar_io* io, uint32_t index, ar_error* error) {
  const ar_vol* known = index != 0 ? vol_by_index(io, index) : nullptr;
  if (known != nullptr && known->file != nullptr) return 1;

  ar_error details;
  int result = look_into(io, index, &details,
                         [&](auto* file) { return vol_begins_like_one(file, index, &details); });
  if (result == -KIV_ERR_NOT_FOUND) return 0;
  // A copy may be closed to us, as another user's. A volume that we may not read is one that we
  // would miss.
  if (result < 0 && ar_slot_error(result) == AR_ERR_ACCESS &&
      (!has_predecessor(io, index) || vol_is_left_empty(io, index))) {
    result = 0;
  }
  if (result < 0) {
    ar_error_test_and_set(error, &details);
    return ar_slot_error(result);
  }
  if (result == 0) {
    kiv_log(KIV_LOG_INFO, "io#%u: \"%s\" is no volume of the archive", io->id,
            ar_io_path_of(io, add_index(io->name, index)).c_str());
  }
  return result;
}

int vol_check_name(ar_io* io, const std::string& name, ar_error* error) {
  if (name == io->name) return 0;
  std::map<uint32_t, uint32_t> found;
  if (int rc = vol_enum_to_tree(io, &found, UINT32_MAX, error)) return rc;
  const uint32_t index = vol_get_index(name);
  const int verdict = found.contains(index) ? judge(io, index, read_uuid(io), error) : kNoVolume;
  if (verdict != kNoVolume) return std::min(verdict, 0);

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
  int step = ar_idle_files_make_room(
      error, [&](ar_error* details) { return dir->ops.find_first(dir, 0, &entry, details); });
  if (step < 0) return ar_slot_error(step);

  int type = 0;
  std::set<uint32_t> asked;
  for (; step > 0; step = dir->ops.find_next(dir, entry, error)) {
    uint32_t index = 0;
    type = type_of_volume(io, *entry, asked, &index, error);
    if (type < 0) break;
    if (type == KIV_S_IFREG || (type == KIV_S_IFDIR && index == 0)) found->emplace(index, type);
    if (found->size() > limit) found->erase(found->begin());
  }
  dir->ops.find_close(dir, entry);
  return type < 0 ? type : ar_slot_error(step);
}

int vol_enum(ar_io* io, std::vector<uint32_t>* indices, ar_error* error) {
  std::map<uint32_t, uint32_t> found;
  indices->clear();
  if (const int rc = list_names(io, &found, error)) return rc;
  return keep_volumes(io, found, indices, error);
}

int vol_enum_to_lock(ar_io* io, std::vector<uint32_t>* indices, ar_error* error) {
  std::map<uint32_t, uint32_t> found;
  indices->clear();
  if (const int rc = list_names(io, &found, error)) return rc;
  if (!found.contains(0)) return keep_volumes(io, found, indices, error);
  *indices = {0};
  return 0;
}
