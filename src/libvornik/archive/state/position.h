// Which archive this is and how far it has come: identity, sequences, and where its headers and
// commit pages lie. A plain record; the session's units move it on.
#pragma once

#include <cstdint>
#include <optional>

#include "libvornik/archive/format/commit_page.h"
#include "libvornik/archive/format/header.h"
#include "libvornik/archive/record.h"

class ar_position {
 public:
  // Draws the session id.
  ar_position();

  // A data id that was never given before.
  uint64_t next_item_id() { return ++last_item_id; }

  // The fields of the next header. Its own place is not chosen yet.
  ar_hdr_position save(ar_mode mode) const;
  // Takes a header over, if it agrees with `committed`: 0 or AR_ERR_CORRUPTED.
  int load(uint32_t id, const ar_hdr_fixed& header);

  ar_uuid uuid{};
  uint64_t ctime = 0;
  uint64_t mtime = 0;
  uint64_t last_item_id = 0;

  // Of the commit that is being prepared; in a reader, of the one it reads.
  uint64_t commit_seq = 0;
  // Space that was freed before this commit may be used again.
  uint64_t reuse_seq = 0;
  // With a reuse delay: the next value of `reuse_seq` (0 for none), and when it was noted.
  uint64_t next_reuse_seq = 0;
  uint64_t next_reuse_time = 0;
  // Of the next CI page.
  uint64_t ci_seq = 0;

  // The commit page of the current header, with the header's place and sequences. Its offsets are
  // AR_NO_OFFSET before the first commit.
  ar_ci committed;
  // The one CI page beside the first that counts as used: the commit page or a later checkpoint.
  uint64_t ci_offs = AR_NO_OFFSET;
  // The first header and its commit page are never freed.
  uint64_t first_hdr_offs = AR_NO_OFFSET;
  uint64_t first_ci_offs = AR_NO_OFFSET;

  ar_uuid session{};
  // Of the newest CI page that the open has found. After a reopen, the newest must be like it.
  ar_uuid found_session{};

  // On object storage.
  std::optional<murel_history> history;
};
