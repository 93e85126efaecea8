// Commit-information pages ("CI") to and from bytes. The newest valid one in an archive's files
// says which header is current. Nothing here does I/O; docs/archive-format.md has the layout.
#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <vector>

#include "libvornik/archive.h"

inline constexpr std::size_t AR_CI_MAX_VOLUMES = 331;

// Set in the `flags` of a commit page that has its copy right behind it.
inline constexpr uint32_t AR_CI_HAS_COPY = 2;

struct ar_ci_volume {
  uint32_t index = 0;
  uint64_t start = 0;

  bool operator==(const ar_ci_volume&) const = default;
};

struct ar_ci {
  uint16_t version = 0;  // Of the header.
  uint32_t flags = 0;    // See `ar_flags_get_write_mode`.
  ar_uuid uuid{};
  ar_uuid session{};  // Of the writer.
  uint64_t commit_seq = 0;
  uint64_t reuse_seq = 0;
  uint64_t ci_seq = 0;
  uint64_t offs = AR_NO_OFFSET;
  uint64_t commit_offs = AR_NO_OFFSET;  // Of the page that has committed the header.
  uint64_t prev_offs = AR_NO_OFFSET;
  uint64_t first_offs = AR_NO_OFFSET;
  uint64_t hdr_offs = AR_NO_OFFSET;
  uint32_t hdr_length = 0;  // Bytes of whole pages.
  // Those that hold the header, the commit page and this page, ascending. None on object storage.
  std::vector<ar_ci_volume> volumes;

  // A checkpoint repeats the last commit page further on. It only shortens the search.
  bool is_checkpoint() const { return offs != commit_offs; }

  bool operator==(const ar_ci&) const = default;
};

// A payload is the 4088 bytes behind a page's own header.

// Whether it begins or ends like a CI page. Cheap enough to ask of every page.
bool ar_ci_is_marked(std::span<const uint8_t> payload);

std::vector<uint8_t> ar_ci_to_disk(const ar_ci& ci);
// Nothing unless both marks are there and the volumes fit the page. Checks no more than that.
std::optional<ar_ci> ar_ci_from_disk(std::span<const uint8_t> payload);

// Whether the page says that it lies at `file_offset` in the file of `volume`.
bool ar_ci_lies_at(const ar_ci& ci, uint32_t volume, uint64_t file_offset);
// Whether its offsets are those of pages, and header, commit page and page follow one another.
bool ar_ci_is_sane(const ar_ci& ci);
