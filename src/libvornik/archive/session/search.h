// Finding an archive's current header in its files. All of it reads through file handles, never
// through the cache, whose pages cannot be trusted before the commit is known.
#pragma once

#include <cstdint>
#include <vector>

#include "libvornik/archive/record.h"

struct ar_vol;

struct ar_found_header {
  uint64_t offset = AR_NO_OFFSET;
  std::vector<uint8_t> stream;  // The payloads of its pages, not yet checked.
  uint64_t commit_end = 0;      // Of its commit page and, if that is whole, of the copy behind it.
  uint64_t newest_ci = AR_NO_OFFSET;  // Of all CI pages: a checkpoint or the commit page.
  std::vector<uint32_t> volumes;      // Those that have a file, highest first.
  bool is_chosen = false;  // The caller has said where to search: later commits may lie behind it.
};

// Locks the archive, whose engine is bound to a directory, and searches its volumes from the last
// one down, or only `volume` and only up to `offset`. Gives 0 with the header, or a failure. With
// `create` it gives 1 if there is nothing but a missing or empty file, or one that a crash in the
// first commit has left, which is then emptied.
// After 0, `position` and the engine's sizes are those of the commit.
int ar_search_archive(archive* ar, bool create, uint32_t volume, uint64_t offset,
                      ar_found_header& header, ar_error* error);

// The same in one open volume, or in object 0. 1 if that has no CI page. If `vol` is not among the
// engine's, the engine may take its file over.
int ar_hdr_find(archive* ar, ar_vol& vol, uint64_t max_offset, ar_found_header& header,
                ar_error* error);

// Reads the current header and its commit page once more, with all that an open can put right. Not
// on object storage.
int ar_reread_header(archive* ar);

// Has the cached pages checked against the archive's uuid and commit, before there are maps.
void archive_invalidate_page_cache(archive* ar);
