#include "libvornik/archive/space/hole_batch.h"

#include <algorithm>
#include <shared_mutex>

#include "libkiv_io/error.h"
#include "libkiv_io/log.h"
#include "libvornik/engine/volumes.h"

int ar_hole_batch::add(uint64_t offset, uint64_t length) {
  while (length != 0) {
    ar_vol* volume = vol_find(&io_, offset);
    const ar_vol* next = vol_next(&io_, volume);
    const uint64_t part = next != nullptr ? std::min(length, next->start - offset) : length;
    if (const int result = add_to_volume(volume, {offset - volume->start, part}); result < 0) {
      return result;
    }
    offset += part;
    length -= part;
  }
  return 0;
}

int ar_hole_batch::add_to_volume(ar_vol* volume, ar_io_range hole) {
  const bool same_volume = volume == volume_ && !holes_.empty();
  if (same_volume && holes_.back().offset + holes_.back().length == hole.offset) {
    holes_.back().length += hole.length;
    return 0;
  }
  if (!same_volume || holes_.size() == kMaxHoles) {
    if (const int result = punch(); result < 0) return result;
  }
  volume_ = volume;
  holes_.push_back(hole);
  return 0;
}

int ar_hole_batch::punch() {
  std::vector<ar_io_range> holes = std::exchange(holes_, {});
  if (holes.empty()) return 0;
  const std::shared_lock files(io_.io_lock);
  ar_error error;
  const ar_vol_use use(&io_, volume_, false, &error);
  int result = use.result();
  if (result == AR_ERR_NOT_FOUND || result == AR_ERR_FILE_NOT_FOUND) return 0;
  if (result == 0) result = punch_file(holes, &error);
  if (result < 0 && result != AR_ERR_NOT_SUPPORTED) ar_error_test_and_set(&io_.error, &error);
  return result;
}

int ar_hole_batch::punch_file(std::vector<ar_io_range>& holes, ar_error* error) {
  ar_io_file* file = volume_->file;
  if (file->ops.punch_holes == nullptr) return AR_ERR_NOT_SUPPORTED;
  uint64_t size = 0;
  int result = file->ops.get_file_size(file, &size, error);
  if (result < 0) return ar_kiv_error(-result);

  std::erase_if(holes, [&](const ar_io_range& hole) { return hole.offset >= size; });
  if (holes.empty()) return 0;
  holes.back().length = std::min(holes.back().length, size - holes.back().offset);
  result = file->ops.punch_holes(file, holes, error);
  if (result == -KIV_ERR_NOT_SUPPORTED) return AR_ERR_NOT_SUPPORTED;
  if (result < 0) return ar_kiv_error(-result);
  volume_->written = true;
  kiv_log(KIV_LOG_INFO, "punched %zu holes in vol %u", holes.size(), volume_->index);
  return 0;
}
