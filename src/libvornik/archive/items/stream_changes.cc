// Where two versions of a stream differ, told from their extents alone.
#include <algorithm>
#include <optional>

#include "libkiv_io/bug.h"
#include "libvornik/archive/items/logging.h"
#include "libvornik/archive/items/stream_handle.h"
#include "libvornik/stream.h"

namespace {

// The next data of one version; an empty piece at the range's end if there is no more.
class side {
 public:
  explicit side(const ar_stream* stream) {
    if (stream != nullptr) cursor_.emplace(*stream->item);
  }

  int move_to(uint64_t position, uint64_t end) {
    piece.start = std::max(piece.start, position);
    if (piece.end > position) return 0;
    const int found = cursor_ ? cursor_->next_data(position, end, &piece) : 0;
    if (found == 0) piece.start = piece.end = end;
    return std::min(found, 0);
  }

  ar_data_piece piece;

 private:
  std::optional<ar_extent_cursor> cursor_;
};

bool are_same_bytes(const ar_data_piece& a, const ar_data_piece& b) {
  return a.place.segment_id == b.place.segment_id && a.place.position == b.place.position &&
         a.extent.offset == b.extent.offset;
}

// False if there is no room for it.
bool add_change(std::span<ar_change_range> changes, int& count, uint64_t start, uint32_t length) {
  if (count > 0) {
    ar_change_range& last = changes[count - 1];
    if (last.offset + last.length == start && length <= UINT32_MAX - last.length) {
      last.length += length;
      return true;
    }
  }
  if (static_cast<std::size_t>(count) == changes.size()) return false;
  changes[count++] = {start, length};
  return true;
}

}  // namespace

int archive_stream_get_changes(ar_stream* stream, ar_stream* old_stream, uint64_t offset,
                               uint64_t length, std::span<ar_change_range> changes) {
  const ar_item* item = stream->item;
  const ar_item* old = old_stream != nullptr ? old_stream->item : nullptr;
  KIV_ASSERT(old == nullptr || old->ar == item->ar);
  ar_item_log(KIV_LOG_TRACE, item->ar,
              "archive_stream_get_changes(item1=%" PRIu64 ",sid1=%u,item2=%" PRIu64
              ",sid2=%u,range=%" PRIu64 ":%" PRIu64 ")",
              item->info.data_id, item->info.slice_id, old != nullptr ? old->info.data_id : 0,
              old != nullptr ? old->info.slice_id : 0, offset, offset + length);
  if (ar_range_wraps(offset, length)) return AR_ERR_OUT_OF_RANGE;
  if (item->gone || (old != nullptr && old->gone)) return AR_ERR_NOT_FOUND;

  const uint64_t end = offset + length;
  side newer(stream);
  side older(old_stream);
  int count = 0;
  for (uint64_t position = offset; position < end;) {
    int result = newer.move_to(position, end);
    if (result == 0) result = older.move_to(position, end);
    if (result < 0) return result;
    const auto& [first, second] =
        std::ranges::minmax(newer.piece, older.piece, {}, &ar_data_piece::start);
    if (first.start == end) break;
    const bool overlap = first.start == second.start;
    position = std::min(first.end, overlap ? second.end : second.start);
    if (overlap && are_same_bytes(first, second)) continue;
    const auto changed = static_cast<uint32_t>(position - first.start);
    if (!add_change(changes, count, first.start, changed)) break;
  }
  return count;
}
