// Changing an archive below its items, and behind its back.
#pragma once

#include <array>
#include <functional>
#include <string>
#include <vector>

#include "libvornik/archive/format/commit_page.h"
#include "libvornik/archive/format/header.h"
#include "libvornik/archive/space/run_cache.h"

// Data pages that no map names. They count as data, so the space adds up. A failure fails the test.
ar_page_range WriteRawPages(archive* ar, uint32_t pages);
void FreeRawPages(archive* ar, ar_page_range range);

// Entries of 1000 bytes that do not compress, in the one map that may have some without a slice.
// A few outgrow the header, and a thousand start a merge.
int AddRawEntries(archive* ar, uint32_t first, uint32_t count);
// How many of them are there, whole and from 0 on; or a failure.
int CountRawEntries(archive* ar);

// Whether all of the archive's bytes are accounted for.
bool SpaceAddsUp(archive* ar);

struct ForgedCommit {
  ar_hdr_fixed fixed;
  std::array<std::vector<uint8_t>, AR_HDR_ITEM_COUNT> items;
  ar_ci ci;
};

// Rewrites, with right checksums, the commit page that ends this file (a first volume or object 0),
// the copy behind it, and its header, which must not outgrow its pages.
void ForgeLastCommit(const std::string& path, const std::function<void(ForgedCommit&)>& change);
