#include "libvornik/engine/volume_bytes.h"

#include <algorithm>
#include <cstring>
#include <span>
#include <vector>

#include "libvornik/base/big_endian.h"
#include "libvornik/pages/format.h"

namespace {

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

bool is_zero(Bytes bytes) {
  return std::all_of(bytes.begin(), bytes.end(), [](uint8_t byte) { return byte == 0; });
}

// The first page is durable before there is another (see `vol_open`), so only a lone one may lack
// its first sector. Disk images begin like that too.
bool is_lone_first_page(Bytes bytes) {
  return bytes.size() <= AR_PAGE_SIZE && is_zero(bytes.first(std::min(bytes.size(), kSectorSize)));
}

bool has_an_intact_page(Bytes bytes) {
  for (; bytes.size() >= AR_PAGE_SIZE; bytes = bytes.subspan(AR_PAGE_SIZE)) {
    if (ar_page_type_if_intact(bytes.data()) != AR_PAGE_NONE) return true;
  }
  return false;
}

bool has_a_hole(Bytes bytes) {
  for (; bytes.size() >= AR_PAGE_SIZE; bytes = bytes.subspan(AR_PAGE_SIZE)) {
    if (is_zero(bytes.first(AR_PAGE_SIZE))) return true;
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

// Places in a commit-information page (archive/format/commit_page.h).
constexpr size_t kVolumeCountAt = AR_PAGE_HEADER_SIZE + 6;
constexpr size_t kFlagsAt = AR_PAGE_HEADER_SIZE + 8;
constexpr size_t kUuidAt = AR_PAGE_HEADER_SIZE + 16;
constexpr size_t kOffsetAt = AR_PAGE_HEADER_SIZE + 72;
constexpr size_t kVolumesAt = AR_PAGE_HEADER_SIZE + 112;
constexpr size_t kVolumeSize = 12;
constexpr size_t kMaxVolumes = 331;
constexpr uint32_t kClosesVolume = 4;  // In the flags. Older versions look for it in the mark.

// Where a commit-information page has its own mark.
constexpr std::array<uint8_t, 4> kMark = {'N', 'E', 'X', 'T'};

bool was_written_to(const uint8_t* page, uint32_t index, uint64_t file_offset) {
  const size_t count = std::min<size_t>(load_be16(page + kVolumeCountAt), kMaxVolumes);
  for (size_t i = 0; i < count; ++i) {
    const uint8_t* volume = page + kVolumesAt + i * kVolumeSize;
    if (load_be32(volume) == index) {
      return load_be64(volume + 4) + file_offset == load_be64(page + kOffsetAt);
    }
  }
  return false;
}

const uint8_t* last_commit_info(Bytes pages) {
  for (size_t end = pages.size(); end != 0; end -= AR_PAGE_SIZE) {
    const uint8_t* page = &pages[end - AR_PAGE_SIZE];
    if (page[1] == AR_PAGE_CI && ar_page_type_if_intact(page) == AR_PAGE_CI) return page;
  }
  return nullptr;
}

}  // namespace

int vol_begins_like_one(ar_io_file* file, uint32_t index, ar_error* error) {
  std::vector<uint8_t> part;
  if (const int result = read_part(file, 0, part, error)) return result;
  if (is_lone_first_page(part)) return 1;
  if (index != 0 && begins_an_archive(part)) return 0;
  if (begins_like_a_page(part) || has_an_intact_page(part)) return 1;

  // Its beginning may be damaged or a hole, and its end hold the last commit.
  const bool begins_with_hole = is_zero(part);
  const bool may_be_punched = has_a_hole(part);
  uint64_t size = 0;
  if (const int result = file->ops.get_file_size(file, &size, error); result < 0) return result;
  if (size <= kLengthToLookAt) return begins_with_hole ? 1 : 0;
  const uint64_t end = size / AR_PAGE_SIZE * AR_PAGE_SIZE;
  if (const int result = read_part(file, end - kLengthToLookAt, part, error)) return result;
  if (has_an_intact_page(part) || (begins_with_hole && is_zero(part))) return 1;
  if (!may_be_punched) return 0;
  // A power cut may have left torn pages there, and the last commit lies before them.
  const int writer = vol_find_writer(file, index, std::nullopt, error);
  return writer < 0 ? writer : (writer == kThisArchive ? 1 : 0);
}

std::optional<ar_vol_uuid> vol_read_uuid(ar_io_file* file) {
  constexpr size_t kUuidInHeader = AR_PAGE_HEADER_SIZE + 32;
  std::vector<uint8_t> page(AR_PAGE_SIZE);
  const int count = file->ops.pread(file, page.data(), AR_PAGE_SIZE, 0, nullptr);
  if (count != AR_PAGE_SIZE || !begins_an_archive(page) ||
      ar_page_type_if_intact(page.data()) != AR_PAGE_HDR) {
    return std::nullopt;
  }
  ar_vol_uuid uuid;
  std::memcpy(uuid.data(), &page[kUuidInHeader], uuid.size());
  return uuid;
}

int vol_find_writer(ar_io_file* file, uint32_t index, const std::optional<ar_vol_uuid>& uuid,
                    ar_error* error) {
  // Twice the distance at which a writer leaves checkpoints.
  constexpr uint64_t kFarthest = 32 << 20;
  constexpr uint64_t kStep = 1 << 20;
  uint64_t size = 0;
  if (const int result = file->ops.get_file_size(file, &size, error); result < 0) return result;

  uint64_t end = size / AR_PAGE_SIZE * AR_PAGE_SIZE;
  const uint64_t farthest = end - std::min(end, kFarthest);
  std::vector<uint8_t> bytes;
  int unreadable = 0;
  // It is mostly the very last page. If the disk cannot read that, the one before will do.
  for (uint64_t step = AR_PAGE_SIZE; end != farthest; step = kStep) {
    bytes.resize(std::min(step, end - farthest));
    end -= bytes.size();
    const int count = file->ops.pread(file, bytes.data(), bytes.size(), end, error);
    if (count == -KIV_ERR_IO && step == AR_PAGE_SIZE) {
      unreadable = count;
      continue;
    }
    if (count < 0) return count;
    if (static_cast<size_t>(count) != bytes.size()) return kUnknownWriter;
    const uint8_t* page = last_commit_info(bytes);
    if (page == nullptr) continue;
    const bool is_same = !uuid || std::memcmp(page + kUuidAt, uuid->data(), uuid->size()) == 0;
    return is_same && was_written_to(page, index, end + (page - bytes.data())) ? kThisArchive
                                                                               : kAnother;
  }
  if (unreadable != 0) return unreadable;
  return end == 0 ? kNoWriter : kUnknownWriter;
}

std::array<uint8_t, AR_PAGE_SIZE> vol_make_mark(const ar_vol_uuid& uuid, uint32_t index,
                                                uint64_t start, uint64_t file_offset) {
  std::array<uint8_t, AR_PAGE_SIZE> page{};
  std::copy(kMark.begin(), kMark.end(), &page[AR_PAGE_HEADER_SIZE]);
  store_be16(&page[kVolumeCountAt], 1);
  store_be32(&page[kFlagsAt], kClosesVolume);
  std::copy(uuid.begin(), uuid.end(), &page[kUuidAt]);
  store_be64(&page[kOffsetAt], start + file_offset);
  store_be32(&page[kVolumesAt], index);
  store_be64(&page[kVolumesAt + 4], start);
  ar_page_fill_header(page.data(), AR_PAGE_CI);
  return page;
}

int vol_has_mark(ar_io_file* file, uint32_t index, const ar_vol_uuid& uuid, ar_error* error) {
  uint64_t size = 0;
  if (const int result = file->ops.get_file_size(file, &size, error); result < 0) return result;
  if (size < AR_PAGE_SIZE || size % AR_PAGE_SIZE != 0) return 0;
  std::array<uint8_t, AR_PAGE_SIZE> page;
  const uint64_t offset = size - AR_PAGE_SIZE;
  ar_error details;
  const int count = file->ops.pread(file, page.data(), page.size(), offset, &details);
  if (count == -KIV_ERR_IO) return 0;  // The copy of a commit may be damaged, and nobody needs it.
  if (count < 0) ar_error_test_and_set(error, &details);
  if (count != static_cast<int>(page.size())) return std::min(count, 0);
  const bool is_mark = std::equal(kMark.begin(), kMark.end(), &page[AR_PAGE_HEADER_SIZE]) &&
                       std::equal(uuid.begin(), uuid.end(), &page[kUuidAt]);
  return is_mark && last_commit_info(page) != nullptr && was_written_to(page.data(), index, offset)
             ? 1
             : 0;
}
