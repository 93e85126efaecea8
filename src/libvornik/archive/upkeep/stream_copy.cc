#include "libvornik/archive/upkeep/stream_copy.h"

#include <algorithm>
#include <array>
#include <utility>

namespace {

// The segments of one read are decoded side by side.
constexpr uint64_t kReadSize = 8 << 20;
constexpr std::size_t kChangesAtOnce = 64;

}  // namespace

int ar_stream_copier::copy(ar_item* target, ar_item* source, ar_item* old, uint8_t stream_id) {
  target_item_ = target;
  stream_id_ = stream_id;
  ar_stream* old_stream = nullptr;
  int result = archive_item_get_read_stream(source, stream_id, &source_);
  if (result == 0 && old != nullptr && archive_item_has_stream(old, stream_id)) {
    result = archive_item_get_read_stream(old, stream_id, &old_stream);
  }
  if (result == 0) result = copy_open_streams(old_stream);

  // These two would only give the source's write error, which says nothing of what was read.
  if (old_stream != nullptr) archive_stream_close(old_stream);
  if (source_ != nullptr) archive_stream_close(std::exchange(source_, nullptr));
  const int closed = target_ != nullptr ? archive_stream_close(std::exchange(target_, nullptr)) : 0;
  return result < 0 ? result : closed;
}

int ar_stream_copier::copy_open_streams(ar_stream* old) {
  const uint64_t size = archive_stream_get_size(source_);
  const ar_stream_info* present = archive_item_get_stream_info(target_item_, stream_id_);
  int result = 0;
  if (present == nullptr || present->size != size) {
    result = open_target();
    if (result == 0) result = archive_stream_truncate(target_, size);
  }
  // Beyond its size the old version may have extents that the target has never got.
  const uint64_t common = old != nullptr ? std::min(size, archive_stream_get_size(old)) : 0;
  if (result == 0) result = copy_changes(old, 0, common);
  return result < 0 ? result : copy_changes(nullptr, common, size);
}

int ar_stream_copier::copy_changes(ar_stream* old, uint64_t start, uint64_t end) {
  std::array<ar_change_range, kChangesAtOnce> changes;
  while (start < end) {
    const int count = archive_stream_get_changes(source_, old, start, end - start, changes);
    if (count <= 0) return count;
    if (const int result = open_target(); result < 0) return result;
    for (const ar_change_range& change : std::span(changes).first(count)) {
      start = change.offset + change.length;
      if (const int result = copy_range(change.offset, start); result < 0) return result;
    }
    if (static_cast<std::size_t>(count) < changes.size()) break;
  }
  return 0;
}

int ar_stream_copier::copy_range(uint64_t start, uint64_t end) {
  while (start < end) {
    const auto length = static_cast<uint32_t>(std::min(end - start, kReadSize));
    if (buffer_.size() < length) buffer_.resize(length);
    uint32_t done = 0;
    int result = archive_stream_read(source_, start, buffer_.data(), length, &done);
    if (result == AR_ERR_HOLE) {
      result = archive_stream_punch_hole(target_, start, done);
    } else if (result == 0) {
      result = archive_stream_write(target_, start, buffer_.data(), done, 0);
    }
    if (result < 0) return result;
    if (done == 0) return AR_ERR_INTERNAL;
    start += done;
    reached_(start);
  }
  return 0;
}

int ar_stream_copier::open_target() {
  return target_ == nullptr ? archive_item_get_write_stream(target_item_, stream_id_, &target_) : 0;
}
