#include "libvornik/archive/format/first_commit.h"

#include <algorithm>
#include <optional>
#include <string_view>
#include <utility>
#include <vector>

namespace {

using bytes = std::span<const uint8_t>;

// What a disk writes whole or not at all.
constexpr std::size_t kSectorSize = 512;

bytes part_of(bytes file, std::size_t start, std::size_t length) {
  start = std::min(start, file.size());
  return file.subspan(start, std::min(length, file.size() - start));
}

bool is_zero(bytes part) {
  return std::all_of(part.begin(), part.end(), [](uint8_t byte) { return byte == 0; });
}

// As far as there are bytes: a file may end anywhere.
bool begins_with(bytes part, std::string_view text) {
  return std::equal(part.begin(), part.begin() + std::min(part.size(), text.size()), text.begin());
}

// A torn write may have left all of a page but its first sector.
bool lacks_first_sector(bytes page) { return is_zero(part_of(page, 0, kSectorSize)); }

// Those of the maps fill most of a first header (packing/superblock.h).
bool holds_superblock(bytes page) {
  constexpr std::string_view kMagic = "L-SB";
  return std::search(page.begin(), page.end(), kMagic.begin(), kMagic.end()) != page.end();
}

// In a first header, all of the second sector is zero but what it says of the notary, and perhaps
// the reuse delay.
bool holds_second_sector(bytes page) {
  constexpr std::size_t kStart = kSectorSize - AR_PAGE_HEADER_SIZE;
  const bytes sector = part_of(page, kSectorSize, kSectorSize);
  std::vector<uint8_t> stream(AR_HDR_FIXED_SIZE);
  hdr_fixed_to_disk({}, stream);  // For its version.
  std::copy(sector.begin(), sector.end(), stream.begin() + kStart);
  const ar_hdr_fixed found = hdr_fixed_from_disk(stream);
  const ar_hdr_fixed expected = {.settings = {.reuse_delay = found.settings.reuse_delay},
                                 .notary = found.notary};
  hdr_fixed_to_disk(expected, stream);
  return found.notary.degree != 0 &&
         std::equal(sector.begin(), sector.end(), stream.begin() + kStart);
}

bool is_page_of(ar_page_type type, bytes page) {
  const char header[] = {AR_PAGE_MAGIC, static_cast<char>(type), 0, 0};
  return begins_with(page, {header, sizeof header});
}

bool begins_header(bytes page) {
  const bytes magic = part_of(page, AR_PAGE_HEADER_SIZE, AR_HDR_MAGIC.size());
  return !is_zero(magic) && begins_with(magic, AR_HDR_MAGIC);
}

// Where the commit page of an archive's first header is, which begins with `page` at `offset`. None
// if it is no first header, or if the commit page is for another volume, as it is where its copy
// would not fit into this one: that may have been moved away, with backups.
std::optional<uint64_t> find_first_commit_page(bytes page, uint64_t offset) {
  if (page.size() < kSectorSize) return AR_NO_OFFSET;  // The file ends here.
  const bytes stream = part_of(page, AR_PAGE_HEADER_SIZE, AR_HDR_FIXED_SIZE);
  std::vector<uint8_t> fixed_part(stream.begin(), stream.end());
  fixed_part.resize(AR_HDR_FIXED_SIZE);
  const ar_hdr_fixed header = hdr_fixed_from_disk(fixed_part);
  const ar_hdr_position& position = header.position;
  const bool is_first = position.first_hdr_offs == offset && position.prev_hdr_offs == AR_NO_OFFSET;
  const uint64_t size = header.space.split_size;
  const bool is_here = size >= 2 * AR_PAGE_SIZE && position.ci_offs <= size - 2 * AR_PAGE_SIZE;
  return is_first && is_here ? std::optional(position.ci_offs) : std::nullopt;
}

}  // namespace

bool ar_is_cut_short_first_commit(bytes file) {
  if (file.size() > AR_FIRST_COMMIT_MAX_SIZE) return false;
  uint64_t commit_offs = AR_NO_OFFSET;  // Commit pages are written only when the header is whole.
  bool is_empty = true;
  bool is_marked = false;
  for (std::size_t offset = 0; offset < file.size(); offset += AR_PAGE_SIZE) {
    const bytes page = part_of(file, offset, AR_PAGE_SIZE);
    if (is_zero(page)) continue;
    const bool is_first_page = std::exchange(is_empty, false);
    const bool is_commit = offset >= commit_offs;
    if (is_commit && offset - commit_offs >= 2 * AR_PAGE_SIZE) return false;
    if (lacks_first_sector(page)) {
      is_marked = is_marked || holds_superblock(page) || holds_second_sector(page);
      continue;
    }
    if (!is_page_of(is_commit ? AR_PAGE_CI : AR_PAGE_HDR, page)) return false;
    is_marked = true;
    if (is_commit) continue;

    // Of a header any page may be lost, also the one that it begins with.
    if (!begins_header(page)) {
      if (offset == 0 && page.size() > AR_PAGE_HEADER_SIZE) return false;
      continue;
    }
    const std::optional<uint64_t> found =
        is_first_page ? find_first_commit_page(page, offset) : std::nullopt;
    if (!found) return false;
    commit_offs = *found;
  }
  // Without a mark it may be anybody's file that begins with zeros.
  return is_empty || is_marked;
}
