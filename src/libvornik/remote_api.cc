#include "libvornik/remote_api.h"

#include "libkiv_io/error.h"
#include "libkiv_io/process.h"
#include "libvornik/archive/record.h"
#include "libvornik/archive/slices/slices.h"
#include "libvornik/inspect.h"
#include "libvornik/pages/cache.h"

namespace {

kiv_process& process_of(const ar_io_dir* dir) { return *dir->process; }
kiv_process& process_of(const ar_io_file* file) { return *file->process; }
kiv_process& process_of(const archive* ar) { return *ar->process; }
kiv_process& process_of(const ar_item* item) { return *archive_item_get_proc(item); }
kiv_process& process_of(const ar_stream* stream) { return *archive_stream_get_proc(stream); }
kiv_process& process_of(const auto* list) { return process_of(list->ar); }

// Calls `operation` in the process of its first argument.
auto enter(auto operation, auto* object, const auto&... arguments) {
  return run_in(process_of(object), [&] { return operation(object, arguments...); });
}

template <typename Handle, typename Result, typename... Parameters>
Result call_slot(Handle* handle, Result (*slot)(Handle*, Parameters...), const auto&... arguments) {
  if (slot == nullptr) return static_cast<Result>(-KIV_ERR_NOT_SUPPORTED);
  return enter(slot, handle, arguments...);
}

void archive_destroy(archive* ar) {
  if (archive_is_opened(ar)) {
    archive_cancel(ar);
    archive_close(ar, nullptr);
  }
  archive_free(ar);
}

int archive_slice_create_return(archive* ar, uint8_t type, ar_slice* slice) {
  const int result = archive_slice_create(ar, type);
  if (result == 0) *slice = ar->slices->current();
  return result;
}

int archive_slice_finish_return(archive* ar, uint32_t slice_id, ar_slice* slice) {
  if (slice_id != ar->slices->current().id) {
    return slice_id > ar->slices->last().id ? AR_ERR_NOT_FOUND
                                            : archive_slice_query(ar, slice_id, slice);
  }
  const int result = archive_slice_finish(ar);
  if (result == 0) *slice = ar->slices->last();
  return result;
}

}  // namespace

int remote_dir_find_first(ar_io_dir* dir, uint32_t flags, kiv_dirent** entry, ar_error* error) {
  return call_slot(dir, dir->ops.find_first, flags, entry, error);
}

int remote_dir_find_next(ar_io_dir* dir, kiv_dirent* entry, ar_error* error) {
  return call_slot(dir, dir->ops.find_next, entry, error);
}

void remote_dir_find_close(ar_io_dir* dir, kiv_dirent* entry) {
  call_slot(dir, dir->ops.find_close, entry);
}

int remote_dir_open_dir(ar_io_dir* dir, const std::string& name, ar_io_dir** opened,
                        ar_error* error) {
  return call_slot(dir, dir->ops.open_dir, name, opened, error);
}

int remote_dir_open_file(ar_io_dir* dir, const std::string& name, uint32_t flags, ar_io_file** file,
                         ar_error* error) {
  return call_slot(dir, dir->ops.open_file, name, flags, file, error);
}

int remote_dir_rename_file(ar_io_dir* dir, const std::string& old_name, const std::string& new_name,
                           ar_error* error) {
  return call_slot(dir, dir->ops.rename_file, old_name, new_name, error);
}

int remote_dir_unlink_file(ar_io_dir* dir, const std::string& name, ar_error* error) {
  return call_slot(dir, dir->ops.unlink_file, name, error);
}

int remote_dir_stat(ar_io_dir* dir, const std::string& name, uint32_t flags, kiv_stat* status,
                    ar_error* error) {
  return call_slot(dir, dir->ops.stat, name, flags, status, error);
}

int remote_dir_mkdir(ar_io_dir* dir, const std::string& name, ar_error* error) {
  return call_slot(dir, dir->ops.mkdir, name, error);
}

int remote_dir_rmdir(ar_io_dir* dir, const std::string& name, uint32_t recursive, ar_error* error) {
  return call_slot(dir, dir->ops.rmdir, name, recursive, error);
}

int remote_file_get_file_size(ar_io_file* file, uint64_t* size, ar_error* error) {
  return call_slot(file, file->ops.get_file_size, size, error);
}

int remote_file_pread(ar_io_file* file, void* buffer, uint32_t length, uint64_t offset,
                      ar_error* error) {
  return call_slot(file, file->ops.pread, buffer, length, offset, error);
}

int remote_file_pwrite(ar_io_file* file, uint8_t write_class, const void* buffer, uint32_t length,
                       uint64_t offset, ar_error* error) {
  return call_slot(file, file->ops.pwrite, write_class, buffer, length, offset, error);
}

int remote_file_sync(ar_io_file* file, uint32_t flags, ar_error* error) {
  return call_slot(file, file->ops.sync, flags, error);
}

int remote_file_trunc(ar_io_file* file, uint64_t size, ar_error* error) {
  return call_slot(file, file->ops.trunc, size, error);
}

int remote_file_punch_holes(ar_io_file* file, std::span<const ar_io_range> ranges,
                            ar_error* error) {
  return call_slot(file, file->ops.punch_holes, ranges, error);
}

int remote_file_stat(ar_io_file* file, kiv_stat* status, ar_error* error) {
  return call_slot(file, file->ops.stat, status, error);
}

int remote_file_close(ar_io_file* file, ar_error* error) {
  return call_slot(file, file->ops.close, error);
}

int remote_file_lock(ar_io_file* file, ar_lock_kind kind, ar_error* error) {
  return call_slot(file, file->ops.lock, kind, error);
}

void remote_file_set_log_tag(ar_io_file* file, const char* format, va_list arguments) {
  call_slot(file, file->ops.set_log_tag, format, arguments);
}

void remote_dir_put(ar_io_dir* dir) {
  if (dir == nullptr) return;
  if (kiv_in_evloop()) {
    ar_io_dir_put(dir);
  } else {
    enter(ar_io_dir_put, dir);
  }
}

void remote_ar_io_orvel_set_ops_timeout(kiv_process* process,
                                        const ar_io_orvel_timeouts* timeouts) {
  run_in(*process, [&] { ar_io_orvel_set_ops_timeout(timeouts); });
}

int remote_ar_io_open_orvel_dir(kiv_process* process, orvel_client* client, const std::string& path,
                                ar_io_dir** dir, ar_error* error) {
  return run_in(*process, [&] { return ar_io_open_orvel_dir_cl(client, path, dir, error); });
}

int remote_ar_io_open_local_dir(kiv_process* process, const std::string& path,
                                const ar_io_token* token, ar_io_dir** dir, ar_error* error) {
  return run_in(*process, [&] { return ar_io_open_local_dir(path, token, dir, error); });
}

int remote_ar_io_open_local_file(kiv_process* process, const std::string& path, uint32_t flags,
                                 const ar_io_token* token, ar_io_file** file, ar_error* error) {
  return run_in(*process, [&] { return ar_io_open_local_file(path, flags, token, file, error); });
}

ar_page_cache* remote_ar_get_global_page_cache(kiv_process* process) {
  return run_in(*process, ar_get_global_page_cache);
}

void remote_ar_set_global_page_cache_limit(kiv_process* process, uint64_t bytes) {
  run_in(*process, [&] { ar_set_global_page_cache_limit(bytes); });
}

void remote_archive_set_global_memory_limit(kiv_process* process, uint64_t bytes) {
  run_in(*process, [&] { archive_set_global_memory_limit(bytes); });
}

void remote_archive_set_memory_limits(kiv_process* process, const ar_memory_limits& limits) {
  run_in(*process, [&] { archive_set_memory_limits(limits); });
}

void remote_archive_cache_set_invalidate_unused(kiv_process* process, bool invalidate) {
  run_in(*process, [&] { archive_cache_set_invalidate_unused(invalidate); });
}

archive* remote_archive_alloc(kiv_process* process) { return run_in(*process, archive_alloc); }

void remote_archive_notary_proof_free(kiv_process* process, lsm_notary_proof* proof) {
  run_in(*process, [&] { archive_notary_proof_free(proof); });
}

int remote_archive_delete(ar_io_dir* dir, const std::string& name, ar_error* error) {
  return enter(archive_delete, dir, name, error);
}

int remote_archive_find_first(ar_io_dir* dir, kiv_dirent** entry, ar_error* error) {
  return enter(archive_find_first, dir, entry, error);
}

int remote_archive_find_next(ar_io_dir* dir, kiv_dirent* entry, ar_error* error) {
  return enter(archive_find_next, dir, entry, error);
}

void remote_archive_free(archive* ar) { enter(archive_free, ar); }

void remote_archive_destroy(archive* ar) {
  if (ar == nullptr) return;
  if (kiv_in_evloop()) {
    archive_destroy(ar);
  } else {
    enter(archive_destroy, ar);
  }
}

int remote_archive_open(archive* ar, ar_io_dir* dir, const std::string& name, uint32_t mode,
                        ar_error* error) {
  return enter(archive_open, ar, dir, name, mode, error);
}

int remote_archive_close(archive* ar, ar_error* error) { return enter(archive_close, ar, error); }

int remote_archive_commit(archive* ar) { return enter(archive_commit, ar); }

int remote_archive_cancel(archive* ar) { return enter(archive_cancel, ar); }

int remote_archive_set_meta(archive* ar, uint32_t key, const char* value) {
  return enter(archive_set_meta, ar, key, value);
}

int remote_archive_set_compr_lvl(archive* ar, uint8_t level) {
  return enter(archive_set_compr_lvl, ar, level);
}

void remote_archive_set_dedup(archive* ar, bool enabled) { enter(archive_set_dedup, ar, enabled); }

void remote_archive_set_punch_hole_thresholds(archive* ar, uint32_t percent, uint64_t size,
                                              uint64_t min_hole_size) {
  enter(archive_set_punch_hole_thresholds, ar, percent, size, min_hole_size);
}

uint32_t remote_archive_get_slice_cnt(archive* ar) { return enter(archive_get_slice_cnt, ar); }

uint64_t remote_archive_get_bytes_written(archive* ar) {
  return enter(archive_get_bytes_written, ar);
}

void remote_archive_get_space_usage(archive* ar, ar_space_usage* usage) {
  enter(archive_get_space_usage, ar, usage);
}

void remote_archive_stats_dump(int level, archive* ar, uint32_t mask) {
  run_in(*ar->process, [&] { archive_stats_dump(level, ar, mask); });
}

void remote_archive_encr_set_engine(archive* ar, const ar_encr_engine* engine) {
  enter(archive_encr_set_engine, ar, engine);
}

int remote_archive_encr_set_alg(archive* ar, uint8_t alg) {
  return enter(archive_encr_set_alg, ar, alg);
}

int remote_archive_encr_set_passwd(archive* ar, const char* user, const char* password) {
  return enter(archive_encr_set_passwd, ar, user, password);
}

int remote_archive_encr_use_passwd(archive* ar, const char* user, const char* password,
                                   bool verify) {
  return enter(archive_encr_use_passwd, ar, user, password, verify);
}

int remote_archive_encr_has_user(archive* ar, const char* user) {
  return enter(archive_encr_has_user, ar, user);
}

int remote_archive_encr_user_list_start(archive* ar, ar_encr_user_list* list) {
  return enter(archive_encr_user_list_start, ar, list);
}

int remote_archive_encr_user_list_next(ar_encr_user_list* list) {
  return enter(archive_encr_user_list_next, list);
}

void remote_archive_encr_user_list_release(ar_encr_user_list* list) {
  enter(archive_encr_user_list_release, list);
}

int remote_archive_slice_start_chain(archive* ar, uint8_t type) {
  return enter(archive_slice_start_chain, ar, type);
}

int remote_archive_slice_create(archive* ar, uint8_t type) {
  return enter(archive_slice_create, ar, type);
}

int remote_archive_slice_create_ex(archive* ar, uint8_t type, uint8_t user_type, uint32_t features,
                                   const ar_uuid* uuid, const uint64_t* time_ms) {
  return enter(archive_slice_create_ex, ar, type, user_type, features, uuid, time_ms);
}

int remote_archive_slice_create_return(archive* ar, uint8_t type, ar_slice* slice) {
  return enter(archive_slice_create_return, ar, type, slice);
}

int remote_archive_slice_finish(archive* ar) { return enter(archive_slice_finish, ar); }

int remote_archive_slice_finish_ex(archive* ar, const uint64_t* time_ms) {
  return enter(archive_slice_finish_ex, ar, time_ms);
}

int remote_archive_slice_finish_return(archive* ar, uint32_t slice_id, ar_slice* slice) {
  return enter(archive_slice_finish_return, ar, slice_id, slice);
}

int remote_archive_slice_last(archive* ar, ar_slice* slice, bool also_open, bool full_only) {
  return enter(ar_slice_last, ar, slice, also_open, full_only);
}

int remote_archive_slice_query(archive* ar, uint32_t slice_id, ar_slice* slice) {
  return enter(archive_slice_query, ar, slice_id, slice);
}

int remote_archive_slice_query_by_uuid(archive* ar, const ar_uuid* uuid, ar_slice* slice) {
  return enter(archive_slice_query_by_uuid, ar, uuid, slice);
}

int remote_archive_slice_list_start(archive* ar, ar_slice_list* list) {
  return enter(ar_slice_list_start, ar, list);
}

int remote_archive_slice_list_next(ar_slice_list* list) { return enter(ar_slice_list_next, list); }

void remote_archive_slice_list_release(ar_slice_list* list) { enter(ar_slice_list_release, list); }

int remote_archive_item_add(archive* ar, ar_name name, uint8_t type, ar_item** item) {
  return enter(archive_item_add, ar, name, type, item);
}

int remote_archive_item_query(archive* ar, ar_name name, uint32_t slice_id, ar_item** item) {
  return enter(archive_item_query, ar, name, slice_id, item);
}

int remote_archive_item_link(archive* ar, ar_name new_name, ar_name existing_name) {
  return enter(archive_item_link, ar, new_name, existing_name);
}

int remote_archive_item_del(archive* ar, ar_name name, bool recursive) {
  return enter(archive_item_del, ar, name, recursive);
}

const ar_stream_info* remote_archive_item_get_stream_info(ar_item* item, uint8_t stream_id) {
  return enter(archive_item_get_stream_info, item, stream_id);
}

bool remote_archive_item_has_stream(ar_item* item, uint8_t stream_id) {
  return enter(archive_item_has_stream, item, stream_id);
}

int remote_archive_item_del_stream(ar_item* item, uint8_t stream_id) {
  return enter(archive_item_del_stream, item, stream_id);
}

int remote_archive_item_complete(ar_item* item) { return enter(archive_item_complete, item); }

int remote_archive_item_close(ar_item* item) { return enter(archive_item_close, item); }

int remote_archive_item_undo(ar_item* item) { return enter(archive_item_undo, item); }

int remote_archive_item_get_write_stream(ar_item* item, uint8_t stream_id, ar_stream** stream) {
  return enter(archive_item_get_write_stream, item, stream_id, stream);
}

int remote_archive_item_get_read_stream(ar_item* item, uint8_t stream_id, ar_stream** stream) {
  return enter(archive_item_get_read_stream, item, stream_id, stream);
}

int remote_archive_item_read_simple(ar_item* item, uint8_t stream_id, uint64_t offset, void* buffer,
                                    uint32_t length) {
  return enter(archive_item_read_simple, item, stream_id, offset, buffer, length);
}

int remote_archive_stream_write(ar_stream* stream, uint64_t offset, const void* buffer,
                                uint32_t length, uint8_t cache_level) {
  return enter(archive_stream_write, stream, offset, buffer, length, cache_level);
}

int remote_archive_stream_read(ar_stream* stream, uint64_t offset, void* buffer, uint32_t length,
                               uint32_t* done) {
  return enter(archive_stream_read, stream, offset, buffer, length, done);
}

int remote_archive_stream_read_simple(ar_stream* stream, uint64_t offset, void* buffer,
                                      uint32_t length) {
  return enter(archive_stream_read_simple, stream, offset, buffer, length);
}

int remote_archive_stream_truncate(ar_stream* stream, uint64_t size) {
  return enter(archive_stream_truncate, stream, size);
}

int remote_archive_stream_punch_hole(ar_stream* stream, uint64_t offset, uint64_t length) {
  return enter(archive_stream_punch_hole, stream, offset, length);
}

int remote_archive_stream_flush(ar_stream* stream) { return enter(archive_stream_flush, stream); }

int remote_archive_stream_get_changes(ar_stream* stream, ar_stream* old_stream, uint64_t offset,
                                      uint64_t length, std::span<ar_change_range> changes) {
  return enter(archive_stream_get_changes, stream, old_stream, offset, length, changes);
}

int remote_archive_stream_close(ar_stream* stream) { return enter(archive_stream_close, stream); }

int remote_archive_item_query_slice_range(archive* ar, ar_name name, uint32_t first, uint32_t last,
                                          uint32_t* slice_id) {
  return enter(archive_item_query_slice_range, ar, name, first, last, slice_id);
}

int remote_archive_item_list_start(archive* ar, ar_item_list* list) {
  return enter(ar_item_list_start, ar, list);
}

int remote_archive_item_list_versions_start(archive* ar, ar_item_versions_list* list) {
  return enter(ar_item_list_versions_start, ar, list);
}

int remote_archive_item_list_next(ar_item_list* list) { return enter(ar_item_list_next, list); }

void remote_archive_item_list_release(ar_item_list* list) { enter(ar_item_list_release, list); }

int remote_archive_item_list_versions_next(ar_item_versions_list* list) {
  return enter(ar_item_list_versions_next, list);
}

void remote_archive_item_list_versions_release(ar_item_versions_list* list) {
  enter(ar_item_list_versions_release, list);
}

int remote_archive_notary_item_add(ar_item* item, std::span<const uint8_t> hash) {
  return enter(archive_notary_item_add, item, hash);
}

int remote_archive_notary_tree_root(archive* ar, std::span<uint8_t> hash) {
  return enter(archive_notary_tree_root, ar, hash);
}

int remote_archive_notary_tree_complete(archive* ar, uint8_t status,
                                        std::span<const uint8_t> transaction) {
  return enter(archive_notary_tree_complete, ar, status, transaction);
}

int remote_archive_notary_proof_query(archive* ar, const ar_item_info* info,
                                      lsm_notary_proof** proof) {
  return enter(archive_notary_proof_query, ar, info, proof);
}

int remote_archive_validate_trees(int level, archive* ar, const ar_validate_options* options) {
  return run_in(*ar->process, [&] { return archive_validate_trees(level, ar, options); });
}

int remote_archive_validate_segments(int level, archive* ar, uint32_t slice_id,
                                     const ar_validate_options* options) {
  return run_in(*ar->process,
                [&] { return archive_validate_segments(level, ar, slice_id, options); });
}

int remote_archive_slice_rm(archive* ar, uint32_t slice_id, ar_progress* progress) {
  return enter(archive_slice_rm, ar, slice_id, progress);
}

int remote_archive_slice_cleanup(archive* ar) { return enter(archive_slice_cleanup, ar); }

int remote_archive_punch_holes(archive* ar) { return enter(archive_punch_holes, ar); }

int remote_archive_slice_export(archive* target, archive* source,
                                const ar_export_request* request) {
  return run_in(*source->process, [&] { return archive_slice_export(target, source, request); });
}
