#include "libvornik/archive/format/first_commit.h"

#include <algorithm>
#include <string_view>
#include <vector>

namespace {

using bytes = std::span<const uint8_t>;

// What a disk writes whole or not at all.
constexpr std::size_t kSectorSize = 512;
// In the header's fixed part. Zeros fill it up.
constexpr std::size_t kEndOfFields = 583;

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

// Or what a torn write has left of such a page.
bool is_page_of(ar_page_type type, bytes page) {
  const char header[] = {AR_PAGE_MAGIC, static_cast<char>(type), 0, 0};
  return is_zero(part_of(page, 0, kSectorSize)) || begins_with(page, {header, sizeof header});
}

}  // namespace

bool ar_is_cut_short_first_commit(bytes file) {
  if (file.size() > AR_FIRST_COMMIT_MAX_SIZE) return false;
  // Somebody's file may begin with a sector of zeros, too.
  if (!is_zero(
          part_of(file, AR_PAGE_HEADER_SIZE + kEndOfFields, AR_HDR_FIXED_SIZE - kEndOfFields))) {
    return false;
  }
  // The header's first sector tells where its commit pages are. They are written only when it is
  // whole.
  uint64_t commit_offs = AR_NO_OFFSET;
  if (file.size() >= kSectorSize && !is_zero(file.first(kSectorSize))) {
    const bytes stream = part_of(file, AR_PAGE_HEADER_SIZE, AR_HDR_FIXED_SIZE);
    std::vector<uint8_t> fixed_part(stream.begin(), stream.end());
    fixed_part.resize(AR_HDR_FIXED_SIZE);
    const ar_hdr_position position = hdr_fixed_from_disk(fixed_part).position;
    if (position.prev_hdr_offs != AR_NO_OFFSET) return false;
    commit_offs = position.ci_offs;
  }

  for (std::size_t offset = 0; offset < file.size(); offset += AR_PAGE_SIZE) {
    const bytes page = part_of(file, offset, AR_PAGE_SIZE);
    if (is_zero(page)) continue;
    if (offset >= commit_offs) {
      if (offset - commit_offs >= 2 * AR_PAGE_SIZE || !is_page_of(AR_PAGE_CI, page)) return false;
      continue;
    }
    if (!is_page_of(AR_PAGE_HDR, page)) return false;
    const bytes payload = part_of(page, AR_PAGE_HEADER_SIZE, AR_HDR_MAGIC.size());
    if (!is_zero(payload) && begins_with(payload, AR_HDR_MAGIC) != (offset == 0)) return false;
  }
  return true;
}
