// Which files are an archive's volumes: the listing of volumes.h.

#include <strings.h>

#include <algorithm>
#include <optional>
#include <set>
#include <utility>

#include "libkiv_io/coroutine.h"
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

// Of a file that begins like a volume. It may be a copy of another volume, or have stayed behind
// when an archive of the same name was moved away.
int find_owner(ar_io* io, uint32_t index, const std::optional<ar_vol_uuid>& uuid, ar_error* error) {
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

// Finds the highest volume among files with such names, given from the highest down.
class highest_volume_search {
 public:
  highest_volume_search(ar_io* io, std::vector<uint32_t> indices, bool has_first)
      : io_(io),
        indices_(std::move(indices)),
        has_first_(has_first),
        verdicts_(indices_.size()),
        end_(indices_.size()) {}

  // 0 with the index, which is 0 if there is none, or a failure.
  int run(uint32_t* highest, ar_error* error) {
    if (indices_.empty()) return 0;
    uuid_ = read_uuid(io_);
    judge_next();
    // People may keep thousands of copies, and each look goes to a worker and back several times.
    constexpr size_t kAtOnce = 32;
    std::vector<kiv_co_ref> lanes(next_ < end_ ? std::min(kAtOnce, end_ - next_) : 0);
    for (kiv_co_ref& lane : lanes) {
      lane = kiv_co_create(io_->context.get(), [this] {
        while (next_ < end_) judge_next();
        return 0;
      });
    }
    for (const kiv_co_ref& lane : lanes) kiv_co_join(lane);

    if (end_ < indices_.size() && verdicts_[end_] < 0) {
      ar_error_test_and_set(error, &details_);
      return verdicts_[end_];
    }
    *highest = choose();
    return 0;
  }

 private:
  // Nobody needs to look behind one that is a volume, or cannot be read.
  void judge_next() {
    const size_t place = next_++;
    ar_error details;
    int verdict = vol_is_made(io_, indices_[place], &details);
    if (verdict > 0) verdict = find_owner(io_, indices_[place], uuid_, &details);
    verdicts_[place] = verdict;
    if (verdict == kNoVolume || verdict == kFollower || place > end_) return;
    end_ = place;
    details_ = std::move(details);
  }

  uint32_t choose() const {
    // A writer makes its volumes one after the other, so nothing that a crash has left lies behind
    // a gap. Without volume 0, others may be missing too.
    uint32_t highest = 0, expected = 0;
    for (size_t place = 0; place < indices_.size() && place <= end_; ++place) {
      const uint32_t index = indices_[place];
      if (has_first_ && (verdicts_[place] == kNoVolume || index != expected)) highest = 0;
      if (verdicts_[place] != kNoVolume && highest == 0) highest = index;
      expected = index - 1;
    }
    const bool follows = end_ < indices_.size() || expected == 0 || !has_first_;
    return follows ? highest : 0;
  }

  ar_io* const io_;
  const std::vector<uint32_t> indices_;
  const bool has_first_;
  std::vector<int> verdicts_;
  std::optional<ar_vol_uuid> uuid_;
  size_t next_ = 0;
  size_t end_;  // The place of the first that is a volume by itself, or a failure.
  ar_error details_;
};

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
  const int result = highest_volume_search(io, *indices, has_start).run(&highest, error);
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
  int made = found.contains(index) ? vol_is_made(io, index, error) : 0;
  if (made > 0) made = find_owner(io, index, read_uuid(io), error);
  if (made != 0) return std::min(made, 0);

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
