#include "libvornik/archive/session/scan.h"

#include <algorithm>
#include <cinttypes>
#include <memory>

#include "libkiv_io/log.h"
#include "libvornik/archive/format/header.h"
#include "libvornik/engine/volumes.h"

namespace {

constexpr uint32_t kScanStep = 1 << 20;

int converted(int result) { return result < 0 ? ar_kiv_error(-result) : result; }

int read_file(const ar_vol& vol, uint8_t* to, uint32_t length, uint64_t offset, ar_error* error) {
  return converted(vol.file->ops.pread(vol.file, to, length, offset, error));
}

std::span<const uint8_t> payload_of(const uint8_t* page) {
  return {page + AR_PAGE_HEADER_SIZE, AR_PAGE_PAYLOAD_SIZE};
}

// Only marked pages are checked: trying to repair each of a torn tail would take minutes. As the
// type is known, a flipped bit in the page's own header is put right too.
std::optional<ar_ci> ci_at(const ar_io* io, uint8_t* page, uint32_t volume, uint64_t file_offset) {
  if (!ar_ci_is_marked(payload_of(page))) return std::nullopt;
  if (check_crc_and_try_to_fix_bit_flips(page, file_offset) >= 0) {
    if (page[1] != AR_PAGE_CI) return std::nullopt;  // Somebody's data.
    std::optional<ar_ci> ci = ar_ci_from_disk(payload_of(page));
    if (ci && ar_ci_lies_at(*ci, volume, file_offset)) return ci;
  }
  kiv_log(KIV_LOG_WARNING, "ar#%u: invalid commit info at %" PRIu64 " in vol %u is passed over",
          io->id, file_offset, volume);
  return std::nullopt;
}

// AR_ERR_CORRUPTED, without a log line of its own, if none lies there.
int ci_read_at(ar_io* io, uint64_t offset, ar_ci& ci, ar_error* error) {
  std::vector<uint8_t> page;
  if (const int result = ar_read_pages(io, offset, AR_PAGE_SIZE, page, error)) return result;
  const ar_vol* vol = vol_find(io, offset);
  const std::optional<ar_ci> found = ci_at(io, page.data(), vol->index, offset - vol->start);
  if (!found || found->offs != offset || !ar_ci_is_sane(*found)) return AR_ERR_CORRUPTED;
  ci = *found;
  return 0;
}

// To go on after less would be to pass over what may be the last commit.
int read_whole(const ar_io* io, const ar_vol& vol, std::vector<uint8_t>& bytes, uint64_t offset,
               ar_error* error) {
  const int count = read_file(vol, bytes.data(), bytes.size(), offset, error);
  if (count < 0) return count;
  if (static_cast<std::size_t>(count) == bytes.size()) return 0;
  kiv_log(KIV_LOG_ERROR, "ar#%u: incomplete read %d/%zu at %" PRIu64 " in vol %u", io->id, count,
          bytes.size(), offset, vol.index);
  return AR_ERR_IO;
}

// The commit page before `file_offset`, if it says that its copy lies there. Without that word the
// page there may be a later commit.
std::optional<ar_ci> commit_copied_at(const ar_io* io, const ar_vol& vol, uint64_t file_offset) {
  std::vector<uint8_t> page(AR_PAGE_SIZE);
  if (file_offset == 0) return std::nullopt;
  file_offset -= AR_PAGE_SIZE;
  if (read_whole(io, vol, page, file_offset, nullptr) != 0) return std::nullopt;
  std::optional<ar_ci> ci = ar_last_ci_in(io, page, vol.index, file_offset);
  const bool is_copied = ci && !ci->is_checkpoint() && (ci->flags & AR_CI_HAS_COPY) != 0;
  return is_copied ? ci : std::nullopt;
}

// An object's size cannot be asked.
int scan_object(const ar_io* io, const ar_vol& object, ar_scan& scan, ar_error* error) {
  constexpr uint32_t kRoom = AR_HDR_MAX_LENGTH + AR_PAGE_SIZE;
  const std::unique_ptr<uint8_t[]> buffer(new uint8_t[kRoom]);  // Hardly any of it gets touched.
  const int count = read_file(object, buffer.get(), kRoom, 0, error);
  if (count < 0) return count;
  scan.object.assign(buffer.get(), buffer.get() + count);
  scan.file_size = count;
  scan.newest = ar_last_ci_in(io, scan.object, 0, 0);
  return 0;
}

// Goes backwards from `max_offset`.
int scan_volume(const ar_io* io, const ar_vol& vol, uint64_t max_offset, ar_scan& scan,
                ar_error* error) {
  if (const int result = ar_vol_size(vol, &scan.file_size, error)) return result;

  uint64_t end = std::min(scan.file_size, max_offset) / AR_PAGE_SIZE * AR_PAGE_SIZE;
  std::vector<uint8_t> buffer;
  // A commit that ends here may only be left in its copy.
  if (end != 0 && scan.file_size - end >= AR_PAGE_SIZE) {
    buffer.resize(AR_PAGE_SIZE);
    if (read_whole(io, vol, buffer, end, nullptr) == 0) {
      const std::optional<ar_ci> next = ar_last_ci_in(io, buffer, vol.index, end);
      if (next && next->offs - next->commit_offs == AR_PAGE_SIZE) scan.newest = next;
    }
  }
  // Unless a writer has crashed or is at work, it is the very last page.
  for (uint64_t step = AR_PAGE_SIZE; end != 0 && !scan.newest; step = kScanStep) {
    if (const int result = ar_io_is_canceled(io)) return result;
    buffer.resize(std::min(step, end));
    end -= buffer.size();
    ar_error details;
    const int result = read_whole(io, vol, buffer, end, &details);
    if (result == AR_ERR_IO && step == AR_PAGE_SIZE) scan.newest = commit_copied_at(io, vol, end);
    if (result != 0 && !scan.newest) {
      ar_error_test_and_set(error, &details);
      return result;
    }
    if (result == 0) scan.newest = ar_last_ci_in(io, buffer, vol.index, end);
  }
  return 0;
}

ar_vol* known_volume(ar_io* io, uint32_t index) {
  ar_vol* known = ar_io_is_object_storage(io) ? nullptr : vol_by_index(io, index);
  // A file where the engine has made none yet is not the engine's.
  return known != nullptr && known->is_new ? nullptr : known;
}

// AR_ERR_FILE_NOT_FOUND also for a later file that is no volume.
int open_listed(ar_io* io, ar_vol& vol, uint32_t index, ar_error* error) {
  const int made = index == 0 ? 1 : vol_is_made(io, index, error);
  if (made <= 0) return made < 0 ? made : AR_ERR_FILE_NOT_FOUND;
  return vol_open(io, &vol, false, error);
}

}  // namespace

std::optional<ar_ci> ar_last_ci_in(const ar_io* io, std::span<uint8_t> bytes, uint32_t volume,
                                   uint64_t file_offset) {
  for (std::size_t page = bytes.size() / AR_PAGE_SIZE; page-- > 0;) {
    const std::size_t start = page * AR_PAGE_SIZE;
    if (auto ci = ci_at(io, &bytes[start], volume, file_offset + start)) return ci;
  }
  return std::nullopt;
}

int ar_vol_size(const ar_vol& vol, uint64_t* size, ar_error* error) {
  return converted(vol.file->ops.get_file_size(vol.file, size, error));
}

int ar_ci_scan(const ar_io* io, const ar_vol& vol, uint64_t max_offset, ar_scan& scan,
               ar_error* error) {
  const bool is_object = vol.index == ar_vol::kObject;
  const int result =
      is_object ? scan_object(io, vol, scan, error) : scan_volume(io, vol, max_offset, scan, error);
  if (result == 0 && !scan.newest && scan.file_size != 0) {
    kiv_log(KIV_LOG_WARNING, "ar#%u: no commit info found in vol %u \"%s\"", io->id,
            is_object ? 0 : vol.index, vol.file->path.c_str());
  }
  return result;
}

int ar_read_pages(ar_io* io, uint64_t offset, uint32_t length, std::vector<uint8_t>& pages,
                  ar_error* error) {
  pages.resize(length);
  for (uint32_t done = 0; done < length;) {
    const uint64_t at = offset + done;
    ar_vol* vol = vol_find(io, at);
    const ar_vol_use use(io, vol, false, error);
    if (use.result() != 0) return use.result();
    const auto wanted = static_cast<uint32_t>(vol_io_bytes(io, length - done, at));
    const int count = read_file(*vol, &pages[done], wanted, at - vol->start, error);
    if (count < 0) return count;
    if (static_cast<uint32_t>(count) != wanted) {
      kiv_log(KIV_LOG_ERROR, "ar#%u: the file ends before %" PRIu64 "%s", io->id, at + wanted,
              vol2str(io, at).c_str());
      return AR_ERR_CORRUPTED;
    }
    done += wanted;
  }
  return 0;
}

int ar_join_payloads(const ar_io* io, uint8_t type, uint64_t offset, std::span<uint8_t> pages,
                     std::vector<uint8_t>& stream) {
  stream.clear();
  for (std::size_t start = 0; start < pages.size(); start += AR_PAGE_SIZE) {
    uint8_t* page = &pages[start];
    const int verified = check_crc_and_try_to_fix_bit_flips(page, offset + start);
    if ((verified < 0 && !io->ignore_crc_errors) || page[1] != type) {
      kiv_log(KIV_LOG_ERROR, "ar#%u: no valid %s page at %" PRIu64, io->id, pg_get_type_text(type),
              offset + start);
      return AR_ERR_CORRUPTED;
    }
    stream.insert(stream.end(), page + AR_PAGE_HEADER_SIZE, page + AR_PAGE_SIZE);
  }
  return 0;
}

int ar_ci_read_copy(ar_io* io, uint64_t commit_offs, ar_ci& ci, ar_error* error) {
  const int result = ci_read_at(io, commit_offs + AR_PAGE_SIZE, ci, error);
  return result == 0 && ci.commit_offs != commit_offs ? AR_ERR_CORRUPTED : result;
}

int ar_ci_read(ar_io* io, uint64_t offset, ar_ci& ci, ar_error* error) {
  ar_error details;
  const int result = ci_read_at(io, offset, ci, &details);
  // A disk tells of most damage by not reading it.
  const bool is_damaged = result == AR_ERR_CORRUPTED || result == AR_ERR_IO;
  if (is_damaged && ar_ci_read_copy(io, offset, ci, nullptr) == 0) {
    kiv_log(KIV_LOG_WARNING, "ar#%u: the commit info at %" PRIu64 "%s is damaged, its copy is used",
            io->id, offset, vol2str(io, offset).c_str());
    ci.offs = offset;
    return 0;
  }
  if (result == 0) return 0;
  ar_error_test_and_set(error, &details);
  kiv_log(KIV_LOG_ERROR, "ar#%u: failed to read CI page at %" PRIu64 "%s (err: %d)", io->id, offset,
          vol2str(io, offset).c_str(), result);
  return result;
}

ar_vol_probe::ar_vol_probe(ar_io* io, uint32_t index)
    : known_(known_volume(io, index)),
      own_(ar_io_is_object_storage(io) ? ar_vol::kObject : index) {}

int ar_vol_probe::close(ar_error* error) { return vol_close(&own_, error); }

int ar_find_newest_ci(ar_io* io, std::span<const uint32_t> volumes, uint64_t max_offset,
                      ar_newest_ci& newest, ar_error* error) {
  for (const uint32_t index : volumes) {
    ar_error details;
    newest.index = index;
    ar_vol& vol = newest.volume.emplace(io, index).vol();
    int result = open_listed(io, vol, index, &details);
    if (result == 0) result = ar_ci_scan(io, vol, max_offset, newest.scan, &details);
    if (result == 0 && newest.scan.newest) return 0;
    if (result == 0) result = newest.volume->close(&details);
    if (result == 0 || (result == AR_ERR_FILE_NOT_FOUND && volumes.size() > 1)) continue;
    ar_error_test_and_set(error, &details);
    return result;
  }
  return 1;
}
