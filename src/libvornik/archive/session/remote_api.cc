// The entry points of remote_api.h that concern archives.
#include "libvornik/remote_api.h"

#include "libkiv_io/process.h"
#include "libvornik/archive/record.h"
#include "libvornik/archive/slices/slices.h"
#include "libvornik/inspect.h"
#include "libvornik/pages/cache.h"

namespace {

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

int remote_ar_io_open_local_dir(kiv_process* process, const std::string& path,
                                const ar_io_token* token, ar_io_dir** dir, ar_error* error) {
  return run_in(*process, [&] { return ar_io_open_local_dir(path, token, dir, error); });
}

int remote_ar_io_open_local_file(kiv_process* process, const std::string& path, uint32_t flags,
                                 const ar_io_token* token, ar_io_file** file, ar_error* error) {
  return run_in(*process, [&] { return ar_io_open_local_file(path, flags, token, file, error); });
}

ar_page_cache* remote_ar_get_global_page_cache(kiv_process* process) {
  return run_in(*process, [&] { return ar_get_global_page_cache(); });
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

archive* remote_archive_alloc(kiv_process* process) {
  return run_in(*process, [&] { return archive_alloc(); });
}

void remote_archive_notary_proof_free(kiv_process* process, lsm_notary_proof* proof) {
  run_in(*process, [&] { archive_notary_proof_free(proof); });
}

int remote_archive_delete(ar_io_dir* dir, const std::string& name, ar_error* error) {
  return run_in(*dir->process, [&] { return archive_delete(dir, name, error); });
}

int remote_archive_find_first(ar_io_dir* dir, kiv_dirent** entry, ar_error* error) {
  return run_in(*dir->process, [&] { return archive_find_first(dir, entry, error); });
}

int remote_archive_find_next(ar_io_dir* dir, kiv_dirent* entry, ar_error* error) {
  return run_in(*dir->process, [&] { return archive_find_next(dir, entry, error); });
}

void remote_archive_free(archive* ar) {
  run_in(*archive_get_proc(ar), [&] { archive_free(ar); });
}

void remote_archive_destroy(archive* ar) {
  if (ar == nullptr) return;
  if (kiv_in_evloop()) {
    archive_destroy(ar);
  } else {
    run_in(*archive_get_proc(ar), [&] { archive_destroy(ar); });
  }
}

int remote_archive_open(archive* ar, ar_io_dir* dir, const std::string& name, uint32_t mode,
                        ar_error* error) {
  return run_in(*archive_get_proc(ar), [&] { return archive_open(ar, dir, name, mode, error); });
}

int remote_archive_close(archive* ar, ar_error* error) {
  return run_in(*archive_get_proc(ar), [&] { return archive_close(ar, error); });
}

int remote_archive_commit(archive* ar) {
  return run_in(*archive_get_proc(ar), [&] { return archive_commit(ar); });
}

int remote_archive_cancel(archive* ar) {
  return run_in(*archive_get_proc(ar), [&] { return archive_cancel(ar); });
}

int remote_archive_set_meta(archive* ar, uint32_t key, const char* value) {
  return run_in(*archive_get_proc(ar), [&] { return archive_set_meta(ar, key, value); });
}

int remote_archive_set_compr_lvl(archive* ar, uint8_t level) {
  return run_in(*archive_get_proc(ar), [&] { return archive_set_compr_lvl(ar, level); });
}

void remote_archive_set_dedup(archive* ar, bool enabled) {
  run_in(*archive_get_proc(ar), [&] { archive_set_dedup(ar, enabled); });
}

void remote_archive_set_punch_hole_thresholds(archive* ar, uint32_t percent, uint64_t size,
                                              uint64_t min_hole_size) {
  run_in(*archive_get_proc(ar),
         [&] { archive_set_punch_hole_thresholds(ar, percent, size, min_hole_size); });
}

uint32_t remote_archive_get_slice_cnt(archive* ar) {
  return run_in(*archive_get_proc(ar), [&] { return archive_get_slice_cnt(ar); });
}

uint64_t remote_archive_get_bytes_written(archive* ar) {
  return run_in(*archive_get_proc(ar), [&] { return archive_get_bytes_written(ar); });
}

void remote_archive_get_space_usage(archive* ar, ar_space_usage* usage) {
  run_in(*archive_get_proc(ar), [&] { archive_get_space_usage(ar, usage); });
}

void remote_archive_stats_dump(int level, archive* ar, uint32_t mask) {
  run_in(*archive_get_proc(ar), [&] { archive_stats_dump(level, ar, mask); });
}

void remote_archive_encr_set_engine(archive* ar, const ar_encr_engine* engine) {
  run_in(*archive_get_proc(ar), [&] { archive_encr_set_engine(ar, engine); });
}

int remote_archive_encr_set_alg(archive* ar, uint8_t alg) {
  return run_in(*archive_get_proc(ar), [&] { return archive_encr_set_alg(ar, alg); });
}

int remote_archive_encr_set_passwd(archive* ar, const char* user, const char* password) {
  return run_in(*archive_get_proc(ar), [&] { return archive_encr_set_passwd(ar, user, password); });
}

int remote_archive_encr_use_passwd(archive* ar, const char* user, const char* password,
                                   bool verify) {
  return run_in(*archive_get_proc(ar),
                [&] { return archive_encr_use_passwd(ar, user, password, verify); });
}

int remote_archive_encr_has_user(archive* ar, const char* user) {
  return run_in(*archive_get_proc(ar), [&] { return archive_encr_has_user(ar, user); });
}

int remote_archive_encr_user_list_start(archive* ar, ar_encr_user_list* list) {
  return run_in(*archive_get_proc(ar), [&] { return archive_encr_user_list_start(ar, list); });
}

int remote_archive_encr_user_list_next(ar_encr_user_list* list) {
  return run_in(*archive_get_proc(list->ar), [&] { return archive_encr_user_list_next(list); });
}

void remote_archive_encr_user_list_release(ar_encr_user_list* list) {
  run_in(*archive_get_proc(list->ar), [&] { archive_encr_user_list_release(list); });
}

int remote_archive_slice_start_chain(archive* ar, uint8_t type) {
  return run_in(*archive_get_proc(ar), [&] { return archive_slice_start_chain(ar, type); });
}

int remote_archive_slice_create(archive* ar, uint8_t type) {
  return run_in(*archive_get_proc(ar), [&] { return archive_slice_create(ar, type); });
}

int remote_archive_slice_create_ex(archive* ar, uint8_t type, uint8_t user_type, uint32_t features,
                                   const ar_uuid* uuid, const uint64_t* time_ms) {
  return run_in(*archive_get_proc(ar), [&] {
    return archive_slice_create_ex(ar, type, user_type, features, uuid, time_ms);
  });
}

int remote_archive_slice_create_return(archive* ar, uint8_t type, ar_slice* slice) {
  return run_in(*archive_get_proc(ar),
                [&] { return archive_slice_create_return(ar, type, slice); });
}

int remote_archive_slice_finish(archive* ar) {
  return run_in(*archive_get_proc(ar), [&] { return archive_slice_finish(ar); });
}

int remote_archive_slice_finish_ex(archive* ar, const uint64_t* time_ms) {
  return run_in(*archive_get_proc(ar), [&] { return archive_slice_finish_ex(ar, time_ms); });
}

int remote_archive_slice_finish_return(archive* ar, uint32_t slice_id, ar_slice* slice) {
  return run_in(*archive_get_proc(ar),
                [&] { return archive_slice_finish_return(ar, slice_id, slice); });
}

int remote_archive_slice_last(archive* ar, ar_slice* slice, bool also_open, bool full_only) {
  return run_in(*archive_get_proc(ar),
                [&] { return ar_slice_last(ar, slice, also_open, full_only); });
}

int remote_archive_slice_query(archive* ar, uint32_t slice_id, ar_slice* slice) {
  return run_in(*archive_get_proc(ar), [&] { return archive_slice_query(ar, slice_id, slice); });
}

int remote_archive_slice_query_by_uuid(archive* ar, const ar_uuid* uuid, ar_slice* slice) {
  return run_in(*archive_get_proc(ar),
                [&] { return archive_slice_query_by_uuid(ar, uuid, slice); });
}

int remote_archive_slice_list_start(archive* ar, ar_slice_list* list) {
  return run_in(*archive_get_proc(ar), [&] { return ar_slice_list_start(ar, list); });
}

int remote_archive_slice_list_next(ar_slice_list* list) {
  return run_in(*archive_get_proc(list->ar), [&] { return ar_slice_list_next(list); });
}

void remote_archive_slice_list_release(ar_slice_list* list) {
  run_in(*archive_get_proc(list->ar), [&] { ar_slice_list_release(list); });
}

int remote_archive_item_add(archive* ar, ar_name name, uint8_t type, ar_item** item) {
  return run_in(*archive_get_proc(ar), [&] { return archive_item_add(ar, name, type, item); });
}

int remote_archive_item_query(archive* ar, ar_name name, uint32_t slice_id, ar_item** item) {
  return run_in(*archive_get_proc(ar),
                [&] { return archive_item_query(ar, name, slice_id, item); });
}

int remote_archive_item_link(archive* ar, ar_name new_name, ar_name existing_name) {
  return run_in(*archive_get_proc(ar),
                [&] { return archive_item_link(ar, new_name, existing_name); });
}

int remote_archive_item_del(archive* ar, ar_name name, bool recursive) {
  return run_in(*archive_get_proc(ar), [&] { return archive_item_del(ar, name, recursive); });
}

const ar_stream_info* remote_archive_item_get_stream_info(ar_item* item, uint8_t stream_id) {
  return run_in(*archive_item_get_proc(item),
                [&] { return archive_item_get_stream_info(item, stream_id); });
}

bool remote_archive_item_has_stream(ar_item* item, uint8_t stream_id) {
  return run_in(*archive_item_get_proc(item),
                [&] { return archive_item_has_stream(item, stream_id); });
}

int remote_archive_item_del_stream(ar_item* item, uint8_t stream_id) {
  return run_in(*archive_item_get_proc(item),
                [&] { return archive_item_del_stream(item, stream_id); });
}

int remote_archive_item_complete(ar_item* item) {
  return run_in(*archive_item_get_proc(item), [&] { return archive_item_complete(item); });
}

int remote_archive_item_close(ar_item* item) {
  return run_in(*archive_item_get_proc(item), [&] { return archive_item_close(item); });
}

int remote_archive_item_undo(ar_item* item) {
  return run_in(*archive_item_get_proc(item), [&] { return archive_item_undo(item); });
}

int remote_archive_item_get_write_stream(ar_item* item, uint8_t stream_id, ar_stream** stream) {
  return run_in(*archive_item_get_proc(item),
                [&] { return archive_item_get_write_stream(item, stream_id, stream); });
}

int remote_archive_item_get_read_stream(ar_item* item, uint8_t stream_id, ar_stream** stream) {
  return run_in(*archive_item_get_proc(item),
                [&] { return archive_item_get_read_stream(item, stream_id, stream); });
}

int remote_archive_item_read_simple(ar_item* item, uint8_t stream_id, uint64_t offset, void* buffer,
                                    uint32_t length) {
  return run_in(*archive_item_get_proc(item),
                [&] { return archive_item_read_simple(item, stream_id, offset, buffer, length); });
}

int remote_archive_stream_write(ar_stream* stream, uint64_t offset, const void* buffer,
                                uint32_t length, uint8_t cache_level) {
  return run_in(*archive_stream_get_proc(stream),
                [&] { return archive_stream_write(stream, offset, buffer, length, cache_level); });
}

int remote_archive_stream_read(ar_stream* stream, uint64_t offset, void* buffer, uint32_t length,
                               uint32_t* done) {
  return run_in(*archive_stream_get_proc(stream),
                [&] { return archive_stream_read(stream, offset, buffer, length, done); });
}

int remote_archive_stream_read_simple(ar_stream* stream, uint64_t offset, void* buffer,
                                      uint32_t length) {
  return run_in(*archive_stream_get_proc(stream),
                [&] { return archive_stream_read_simple(stream, offset, buffer, length); });
}

int remote_archive_stream_truncate(ar_stream* stream, uint64_t size) {
  return run_in(*archive_stream_get_proc(stream),
                [&] { return archive_stream_truncate(stream, size); });
}

int remote_archive_stream_punch_hole(ar_stream* stream, uint64_t offset, uint64_t length) {
  return run_in(*archive_stream_get_proc(stream),
                [&] { return archive_stream_punch_hole(stream, offset, length); });
}

int remote_archive_stream_flush(ar_stream* stream) {
  return run_in(*archive_stream_get_proc(stream), [&] { return archive_stream_flush(stream); });
}

int remote_archive_stream_get_changes(ar_stream* stream, ar_stream* old_stream, uint64_t offset,
                                      uint64_t length, std::span<ar_change_range> changes) {
  return run_in(*archive_stream_get_proc(stream), [&] {
    return archive_stream_get_changes(stream, old_stream, offset, length, changes);
  });
}

int remote_archive_stream_close(ar_stream* stream) {
  return run_in(*archive_stream_get_proc(stream), [&] { return archive_stream_close(stream); });
}

int remote_archive_item_query_slice_range(archive* ar, ar_name name, uint32_t first, uint32_t last,
                                          uint32_t* slice_id) {
  return run_in(*archive_get_proc(ar),
                [&] { return archive_item_query_slice_range(ar, name, first, last, slice_id); });
}

int remote_archive_item_list_start(archive* ar, ar_item_list* list) {
  return run_in(*archive_get_proc(ar), [&] { return ar_item_list_start(ar, list); });
}

int remote_archive_item_list_versions_start(archive* ar, ar_item_versions_list* list) {
  return run_in(*archive_get_proc(ar), [&] { return ar_item_list_versions_start(ar, list); });
}

int remote_archive_item_list_next(ar_item_list* list) {
  return run_in(*archive_get_proc(list->ar), [&] { return ar_item_list_next(list); });
}

void remote_archive_item_list_release(ar_item_list* list) {
  run_in(*archive_get_proc(list->ar), [&] { ar_item_list_release(list); });
}

int remote_archive_item_list_versions_next(ar_item_versions_list* list) {
  return run_in(*archive_get_proc(list->ar), [&] { return ar_item_list_versions_next(list); });
}

void remote_archive_item_list_versions_release(ar_item_versions_list* list) {
  run_in(*archive_get_proc(list->ar), [&] { ar_item_list_versions_release(list); });
}

int remote_archive_notary_item_add(ar_item* item, std::span<const uint8_t> hash) {
  return run_in(*archive_item_get_proc(item), [&] { return archive_notary_item_add(item, hash); });
}

int remote_archive_notary_tree_root(archive* ar, std::span<uint8_t> hash) {
  return run_in(*archive_get_proc(ar), [&] { return archive_notary_tree_root(ar, hash); });
}

int remote_archive_notary_tree_complete(archive* ar, uint8_t status,
                                        std::span<const uint8_t> transaction) {
  return run_in(*archive_get_proc(ar),
                [&] { return archive_notary_tree_complete(ar, status, transaction); });
}

int remote_archive_notary_proof_query(archive* ar, const ar_item_info* info,
                                      lsm_notary_proof** proof) {
  return run_in(*archive_get_proc(ar), [&] { return archive_notary_proof_query(ar, info, proof); });
}
