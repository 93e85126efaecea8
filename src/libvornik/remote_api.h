// The library for plain threads.
//
// Each function runs one operation as a coroutine of the process that its object lives in, blocks
// the calling thread meanwhile, and returns the result unchanged. An operation that has no entry
// here is called through `run_in`.
#pragma once

#include "libvornik/archive.h"
#include "libvornik/encryption.h"
#include "libvornik/handles.h"
#include "libvornik/item.h"
#include "libvornik/item_list.h"
#include "libvornik/local.h"
#include "libvornik/notary.h"
#include "libvornik/orvel.h"
#include "libvornik/slice.h"
#include "libvornik/statistics.h"
#include "libvornik/stream.h"
#include "libvornik/upkeep.h"
#include "platform/export.h"

struct ar_page_cache;

// The slots of handles.h. An empty one is KIV_ERR_NOT_SUPPORTED at once, without an error
// record; where there is no result, nothing happens.
TRELVIK_EXPORT int remote_dir_find_first(ar_io_dir* dir, uint32_t flags, kiv_dirent** entry,
                                         ar_error* error);
TRELVIK_EXPORT int remote_dir_find_next(ar_io_dir* dir, kiv_dirent* entry, ar_error* error);
TRELVIK_EXPORT void remote_dir_find_close(ar_io_dir* dir, kiv_dirent* entry);
TRELVIK_EXPORT int remote_dir_open_dir(ar_io_dir* dir, const std::string& name, ar_io_dir** opened,
                                       ar_error* error);
TRELVIK_EXPORT int remote_dir_open_file(ar_io_dir* dir, const std::string& name, uint32_t flags,
                                        ar_io_file** file, ar_error* error);
TRELVIK_EXPORT int remote_dir_rename_file(ar_io_dir* dir, const std::string& old_name,
                                          const std::string& new_name, ar_error* error);
TRELVIK_EXPORT int remote_dir_unlink_file(ar_io_dir* dir, const std::string& name, ar_error* error);
TRELVIK_EXPORT int remote_dir_stat(ar_io_dir* dir, const std::string& name, uint32_t flags,
                                   kiv_stat* status, ar_error* error);
TRELVIK_EXPORT int remote_dir_mkdir(ar_io_dir* dir, const std::string& name, ar_error* error);
TRELVIK_EXPORT int remote_dir_rmdir(ar_io_dir* dir, const std::string& name, uint32_t recursive,
                                    ar_error* error);

TRELVIK_EXPORT int remote_file_get_file_size(ar_io_file* file, uint64_t* size, ar_error* error);
TRELVIK_EXPORT int remote_file_pread(ar_io_file* file, void* buffer, uint32_t length,
                                     uint64_t offset, ar_error* error);
TRELVIK_EXPORT int remote_file_pwrite(ar_io_file* file, uint8_t write_class, const void* buffer,
                                      uint32_t length, uint64_t offset, ar_error* error);
TRELVIK_EXPORT int remote_file_sync(ar_io_file* file, uint32_t flags, ar_error* error);
TRELVIK_EXPORT int remote_file_trunc(ar_io_file* file, uint64_t size, ar_error* error);
TRELVIK_EXPORT int remote_file_punch_holes(ar_io_file* file, std::span<const ar_io_range> ranges,
                                           ar_error* error);
TRELVIK_EXPORT int remote_file_stat(ar_io_file* file, kiv_stat* status, ar_error* error);
TRELVIK_EXPORT int remote_file_close(ar_io_file* file, ar_error* error);
TRELVIK_EXPORT int remote_file_lock(ar_io_file* file, ar_lock_kind kind, ar_error* error);
TRELVIK_EXPORT void remote_file_set_log_tag(ar_io_file* file, const char* format,
                                            va_list arguments);

// `ar_io_dir_put`; this one may be called from a coroutine as well.
TRELVIK_EXPORT void remote_dir_put(ar_io_dir* dir);

TRELVIK_EXPORT void remote_ar_io_orvel_set_ops_timeout(kiv_process* process,
                                                       const ar_io_orvel_timeouts* timeouts);
// `ar_io_open_orvel_dir_cl`.
TRELVIK_EXPORT int remote_ar_io_open_orvel_dir(kiv_process* process, orvel_client* client,
                                               const std::string& path, ar_io_dir** dir,
                                               ar_error* error);

// Calls without an object name their process.
TRELVIK_EXPORT int remote_ar_io_open_local_dir(kiv_process* process, const std::string& path,
                                               const ar_io_token* token, ar_io_dir** dir,
                                               ar_error* error);
TRELVIK_EXPORT int remote_ar_io_open_local_file(kiv_process* process, const std::string& path,
                                                uint32_t flags, const ar_io_token* token,
                                                ar_io_file** file, ar_error* error);
TRELVIK_EXPORT ar_page_cache* remote_ar_get_global_page_cache(kiv_process* process);
TRELVIK_EXPORT void remote_ar_set_global_page_cache_limit(kiv_process* process, uint64_t bytes);
TRELVIK_EXPORT void remote_archive_set_global_memory_limit(kiv_process* process, uint64_t bytes);
TRELVIK_EXPORT void remote_archive_set_memory_limits(kiv_process* process,
                                                     const ar_memory_limits& limits);
TRELVIK_EXPORT void remote_archive_cache_set_invalidate_unused(kiv_process* process,
                                                               bool invalidate);
TRELVIK_EXPORT archive* remote_archive_alloc(kiv_process* process);
TRELVIK_EXPORT void remote_archive_notary_proof_free(kiv_process* process, lsm_notary_proof* proof);

// The archives of a directory.
TRELVIK_EXPORT int remote_archive_delete(ar_io_dir* dir, const std::string& name, ar_error* error);
TRELVIK_EXPORT int remote_archive_find_first(ar_io_dir* dir, kiv_dirent** entry, ar_error* error);
TRELVIK_EXPORT int remote_archive_find_next(ar_io_dir* dir, kiv_dirent* entry, ar_error* error);

// archive.h and statistics.h.
TRELVIK_EXPORT void remote_archive_free(archive* ar);
// Cancels and closes the archive if it is open, and frees it. Accepts null, and may be called from
// a coroutine as well.
TRELVIK_EXPORT void remote_archive_destroy(archive* ar);
TRELVIK_EXPORT int remote_archive_open(archive* ar, ar_io_dir* dir, const std::string& name,
                                       uint32_t mode, ar_error* error);
TRELVIK_EXPORT int remote_archive_close(archive* ar, ar_error* error);
TRELVIK_EXPORT int remote_archive_commit(archive* ar);
TRELVIK_EXPORT int remote_archive_cancel(archive* ar);
TRELVIK_EXPORT int remote_archive_set_meta(archive* ar, uint32_t key, const char* value);
TRELVIK_EXPORT int remote_archive_set_compr_lvl(archive* ar, uint8_t level);
TRELVIK_EXPORT void remote_archive_set_dedup(archive* ar, bool enabled);
TRELVIK_EXPORT void remote_archive_set_punch_hole_thresholds(archive* ar, uint32_t percent,
                                                             uint64_t size, uint64_t min_hole_size);
TRELVIK_EXPORT uint32_t remote_archive_get_slice_cnt(archive* ar);
TRELVIK_EXPORT uint64_t remote_archive_get_bytes_written(archive* ar);
TRELVIK_EXPORT void remote_archive_get_space_usage(archive* ar, ar_space_usage* usage);
TRELVIK_EXPORT void remote_archive_stats_dump(int level, archive* ar, uint32_t mask);

// encryption.h.
TRELVIK_EXPORT void remote_archive_encr_set_engine(archive* ar, const ar_encr_engine* engine);
TRELVIK_EXPORT int remote_archive_encr_set_alg(archive* ar, uint8_t alg);
TRELVIK_EXPORT int remote_archive_encr_set_passwd(archive* ar, const char* user,
                                                  const char* password);
TRELVIK_EXPORT int remote_archive_encr_use_passwd(archive* ar, const char* user,
                                                  const char* password, bool verify);
TRELVIK_EXPORT int remote_archive_encr_has_user(archive* ar, const char* user);
TRELVIK_EXPORT int remote_archive_encr_user_list_start(archive* ar, ar_encr_user_list* list);
TRELVIK_EXPORT int remote_archive_encr_user_list_next(ar_encr_user_list* list);
TRELVIK_EXPORT void remote_archive_encr_user_list_release(ar_encr_user_list* list);

// slice.h.
TRELVIK_EXPORT int remote_archive_slice_start_chain(archive* ar, uint8_t type);
TRELVIK_EXPORT int remote_archive_slice_create(archive* ar, uint8_t type);
TRELVIK_EXPORT int remote_archive_slice_create_ex(archive* ar, uint8_t type, uint8_t user_type,
                                                  uint32_t features, const ar_uuid* uuid,
                                                  const uint64_t* time_ms);
// Also gives the new record.
TRELVIK_EXPORT int remote_archive_slice_create_return(archive* ar, uint8_t type, ar_slice* slice);
TRELVIK_EXPORT int remote_archive_slice_finish(archive* ar);
TRELVIK_EXPORT int remote_archive_slice_finish_ex(archive* ar, const uint64_t* time_ms);
// Finishes the slice if it is the open one, and gives its record; so it may be asked twice.
TRELVIK_EXPORT int remote_archive_slice_finish_return(archive* ar, uint32_t slice_id,
                                                      ar_slice* slice);
TRELVIK_EXPORT int remote_archive_slice_last(archive* ar, ar_slice* slice, bool also_open,
                                             bool full_only);
TRELVIK_EXPORT int remote_archive_slice_query(archive* ar, uint32_t slice_id, ar_slice* slice);
TRELVIK_EXPORT int remote_archive_slice_query_by_uuid(archive* ar, const ar_uuid* uuid,
                                                      ar_slice* slice);
TRELVIK_EXPORT int remote_archive_slice_list_start(archive* ar, ar_slice_list* list);
TRELVIK_EXPORT int remote_archive_slice_list_next(ar_slice_list* list);
TRELVIK_EXPORT void remote_archive_slice_list_release(ar_slice_list* list);

// item.h.
TRELVIK_EXPORT int remote_archive_item_add(archive* ar, ar_name name, uint8_t type, ar_item** item);
TRELVIK_EXPORT int remote_archive_item_query(archive* ar, ar_name name, uint32_t slice_id,
                                             ar_item** item);
TRELVIK_EXPORT int remote_archive_item_link(archive* ar, ar_name new_name, ar_name existing_name);
TRELVIK_EXPORT int remote_archive_item_del(archive* ar, ar_name name, bool recursive);
TRELVIK_EXPORT const ar_stream_info* remote_archive_item_get_stream_info(ar_item* item,
                                                                         uint8_t stream_id);
TRELVIK_EXPORT bool remote_archive_item_has_stream(ar_item* item, uint8_t stream_id);
TRELVIK_EXPORT int remote_archive_item_del_stream(ar_item* item, uint8_t stream_id);
TRELVIK_EXPORT int remote_archive_item_complete(ar_item* item);
TRELVIK_EXPORT int remote_archive_item_close(ar_item* item);
TRELVIK_EXPORT int remote_archive_item_undo(ar_item* item);

// stream.h.
TRELVIK_EXPORT int remote_archive_item_get_write_stream(ar_item* item, uint8_t stream_id,
                                                        ar_stream** stream);
TRELVIK_EXPORT int remote_archive_item_get_read_stream(ar_item* item, uint8_t stream_id,
                                                       ar_stream** stream);
TRELVIK_EXPORT int remote_archive_item_read_simple(ar_item* item, uint8_t stream_id,
                                                   uint64_t offset, void* buffer, uint32_t length);
TRELVIK_EXPORT int remote_archive_stream_write(ar_stream* stream, uint64_t offset,
                                               const void* buffer, uint32_t length,
                                               uint8_t cache_level);
TRELVIK_EXPORT int remote_archive_stream_read(ar_stream* stream, uint64_t offset, void* buffer,
                                              uint32_t length, uint32_t* done);
TRELVIK_EXPORT int remote_archive_stream_read_simple(ar_stream* stream, uint64_t offset,
                                                     void* buffer, uint32_t length);
TRELVIK_EXPORT int remote_archive_stream_truncate(ar_stream* stream, uint64_t size);
TRELVIK_EXPORT int remote_archive_stream_punch_hole(ar_stream* stream, uint64_t offset,
                                                    uint64_t length);
TRELVIK_EXPORT int remote_archive_stream_flush(ar_stream* stream);
TRELVIK_EXPORT int remote_archive_stream_get_changes(ar_stream* stream, ar_stream* old_stream,
                                                     uint64_t offset, uint64_t length,
                                                     std::span<ar_change_range> changes);
TRELVIK_EXPORT int remote_archive_stream_close(ar_stream* stream);

// item_list.h.
TRELVIK_EXPORT int remote_archive_item_query_slice_range(archive* ar, ar_name name, uint32_t first,
                                                         uint32_t last, uint32_t* slice_id);
TRELVIK_EXPORT int remote_archive_item_list_start(archive* ar, ar_item_list* list);
TRELVIK_EXPORT int remote_archive_item_list_versions_start(archive* ar,
                                                           ar_item_versions_list* list);
TRELVIK_EXPORT int remote_archive_item_list_next(ar_item_list* list);
TRELVIK_EXPORT void remote_archive_item_list_release(ar_item_list* list);
TRELVIK_EXPORT int remote_archive_item_list_versions_next(ar_item_versions_list* list);
TRELVIK_EXPORT void remote_archive_item_list_versions_release(ar_item_versions_list* list);

// notary.h.
TRELVIK_EXPORT int remote_archive_notary_item_add(ar_item* item, std::span<const uint8_t> hash);
TRELVIK_EXPORT int remote_archive_notary_tree_root(archive* ar, std::span<uint8_t> hash);
TRELVIK_EXPORT int remote_archive_notary_tree_complete(archive* ar, uint8_t status,
                                                       std::span<const uint8_t> transaction);
TRELVIK_EXPORT int remote_archive_notary_proof_query(archive* ar, const ar_item_info* info,
                                                     lsm_notary_proof** proof);

// upkeep.h. An export runs in the source's process.
TRELVIK_EXPORT int remote_archive_validate_trees(int level, archive* ar,
                                                 const ar_validate_options* options);
TRELVIK_EXPORT int remote_archive_validate_segments(int level, archive* ar, uint32_t slice_id,
                                                    const ar_validate_options* options);
TRELVIK_EXPORT int remote_archive_slice_rm(archive* ar, uint32_t slice_id, ar_progress* progress);
TRELVIK_EXPORT int remote_archive_slice_cleanup(archive* ar);
TRELVIK_EXPORT int remote_archive_punch_holes(archive* ar);
TRELVIK_EXPORT int remote_archive_slice_export(archive* target, archive* source,
                                               const ar_export_request* request);
