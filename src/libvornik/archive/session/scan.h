// Reading the pages that an open begins with, straight from the files.
#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <vector>

#include "libvornik/archive/format/commit_page.h"
#include "libvornik/engine/io.h"

struct ar_scan {
  std::optional<ar_ci> newest;
  uint64_t file_size = 0;
  // All of object 0, which may be replaced at any time and so is read only once.
  std::vector<uint8_t> object;
};

// Reads an open volume backwards from `max_offset`, or an open object 0 from its start, and looks
// for the last CI page that is valid and lies where it says. To find none is no failure, and logged
// unless the file is empty. A commit page that ends at `max_offset` may be found by the copy behind
// it.
int ar_ci_scan(const ar_io* io, const ar_vol& vol, uint64_t max_offset, ar_scan& scan,
               ar_error* error);

// The last valid one among bytes that were read from a volume.
std::optional<ar_ci> ar_last_ci_in(const ar_io* io, std::span<uint8_t> bytes, uint32_t volume,
                                   uint64_t file_offset);

int ar_vol_size(const ar_vol& vol, uint64_t* size, ar_error* error);

// The bytes of whole pages, from the volumes that the engine knows.
int ar_read_pages(ar_io* io, uint64_t offset, uint32_t length, std::vector<uint8_t>& pages,
                  ar_error* error);

// Verifies pages that were read at `offset` and joins their payloads.
int ar_join_payloads(const ar_io* io, uint8_t type, uint64_t offset, std::span<uint8_t> pages,
                     std::vector<uint8_t>& stream);

// The commit page that must be at this offset of the archive, restored from its copy if need be.
int ar_ci_read(ar_io* io, uint64_t offset, ar_ci& ci, ar_error* error);

// The checkpoint that a commit has written right behind its page. AR_ERR_CORRUPTED if something
// else is there.
int ar_ci_read_copy(ar_io* io, uint64_t commit_offs, ar_ci& ci, ar_error* error);

// A volume's record for a scope: the engine's if it has one, else one whose file is closed at the
// end.
class ar_vol_probe {
 public:
  ar_vol_probe(ar_io* io, uint32_t index);
  ar_vol_probe(const ar_vol_probe&) = delete;
  ar_vol_probe& operator=(const ar_vol_probe&) = delete;
  ~ar_vol_probe() { close(nullptr); }

  ar_vol& vol() { return known_ != nullptr ? *known_ : own_; }
  // Leaves a file of the engine open.
  int close(ar_error* error);

 private:
  ar_vol* const known_;
  ar_vol own_;
};

struct ar_newest_ci {
  uint32_t index = 0;  // Of the volume that was searched last.
  std::optional<ar_vol_probe> volume;
  ar_scan scan;
};

// Looks for an archive's newest CI page in these volumes, one after the other. 0 with the first
// that has any, and its file open; 1 if none has. A volume that is gone since it was listed is
// passed over, since a writer that is just opening the archive may remove left-overs; one that is
// searched alone must be there.
int ar_find_newest_ci(ar_io* io, std::span<const uint32_t> volumes, uint64_t max_offset,
                      ar_newest_ci& newest, ar_error* error);
