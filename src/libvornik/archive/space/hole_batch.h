// Punches holes into an archive's volumes, many to a request. Not for object storage.
#pragma once

#include <cstdint>
#include <vector>

#include "libvornik/engine/io.h"

// `add` and `punch` may wait, and give 0 or an archive code: AR_ERR_NOT_SUPPORTED where the storage
// cannot punch. Holes in a volume without a file, or behind a file's end, are dropped.
class ar_hole_batch {
 public:
  static constexpr std::size_t kMaxHoles = 1024;

  explicit ar_hole_batch(ar_io& io) : io_(io) {}

  // Bytes of the archive, behind those added before. Punches what it has collected when the hole
  // lies in another volume, or is one too many.
  int add(uint64_t offset, uint64_t length);
  // Punches the rest.
  int punch();

 private:
  int add_to_volume(ar_vol* volume, ar_io_range hole);
  int punch_file(std::vector<ar_io_range>& holes, ar_error* error);

  ar_io& io_;
  ar_vol* volume_ = nullptr;
  std::vector<ar_io_range> holes_;  // Within the volume.
};
