#include "calls.h"

#include "libkiv_io/process.h"

namespace {

constexpr Calls kInLoop{
    .slice_create = archive_slice_create,
    .slice_finish = archive_slice_finish,
    .slice_last = ar_slice_last,
    .slice_query = archive_slice_query,
    .slice_rm = archive_slice_rm,
    .commit = archive_commit,
    .punch_holes = archive_punch_holes,
    .validate_trees = archive_validate_trees,
    .validate_segments = archive_validate_segments,
    .list_start = ar_item_list_start,
    .list_next = ar_item_list_next,
    .item_add = archive_item_add,
    .item_open_by_info = archive_item_open_by_info,
    .item_set_user_value = archive_item_set_user_value,
    .item_complete = archive_item_complete,
    .item_close = archive_item_close,
    .item_del = archive_item_del,
    .item_read = archive_item_read_simple,
    .get_write_stream = archive_item_get_write_stream,
    .stream_write = archive_stream_write_shbuf,
    .stream_truncate = archive_stream_truncate,
    .stream_close = archive_stream_close,
};

ar_item* OpenByInfo(archive* ar, const ar_item_info* info) {
  return run_in(*archive_get_proc(ar), [&] { return archive_item_open_by_info(ar, info); });
}

int SetUserValue(ar_item* item, std::string_view value) {
  return run_in(*archive_item_get_proc(item),
                [&] { return archive_item_set_user_value(item, value); });
}

int WriteCopy(ar_stream* stream, uint64_t offset, const void* bytes, uint32_t size,
              std::shared_ptr<const void>, uint8_t cache_level) {  // NOLINT(performance-*)
  return remote_archive_stream_write(stream, offset, bytes, size, cache_level);
}

constexpr Calls kFromThread{
    .slice_create = remote_archive_slice_create,
    .slice_finish = remote_archive_slice_finish,
    .slice_last = remote_archive_slice_last,
    .slice_query = remote_archive_slice_query,
    .slice_rm = remote_archive_slice_rm,
    .commit = remote_archive_commit,
    .punch_holes = remote_archive_punch_holes,
    .validate_trees = remote_archive_validate_trees,
    .validate_segments = remote_archive_validate_segments,
    .list_start = remote_archive_item_list_start,
    .list_next = remote_archive_item_list_next,
    .item_add = remote_archive_item_add,
    .item_open_by_info = OpenByInfo,
    .item_set_user_value = SetUserValue,
    .item_complete = remote_archive_item_complete,
    .item_close = remote_archive_item_close,
    .item_del = remote_archive_item_del,
    .item_read = remote_archive_item_read_simple,
    .get_write_stream = remote_archive_item_get_write_stream,
    .stream_write = WriteCopy,
    .stream_truncate = remote_archive_stream_truncate,
    .stream_close = remote_archive_stream_close,
};

}  // namespace

const Calls& Library() { return kiv_in_evloop() ? kInLoop : kFromThread; }
