// The library for plain threads, such as the one that a renew callback runs on.
//
// Each function runs the one of the same name without "remote_" as a coroutine of the client's
// process, blocks the calling thread meanwhile, and returns its result.
#pragma once

#include "liborvel_client/account.h"
#include "liborvel_client/admin.h"
#include "liborvel_client/auth.h"
#include "liborvel_client/client.h"
#include "liborvel_client/dirlist.h"
#include "liborvel_client/file.h"
#include "liborvel_client/report.h"
#include "liborvel_client/trouble.h"
#include "platform/export.h"

struct kiv_context;

TRELVIK_EXPORT orvel_client* remote_orvel_client_alloc(kiv_process* process);
TRELVIK_EXPORT void remote_orvel_client_put(orvel_client* client);
TRELVIK_EXPORT void remote_orvel_client_set_host(orvel_client* client, const std::string& host);
TRELVIK_EXPORT void remote_orvel_client_set_sni_host(orvel_client* client,
                                                     const std::optional<std::string>& name);
TRELVIK_EXPORT void remote_orvel_client_use_sni(orvel_client* client, bool use);
TRELVIK_EXPORT void remote_orvel_client_set_ident(orvel_client* client, const std::string& name,
                                                  uint32_t major, uint32_t minor, uint32_t build);
TRELVIK_EXPORT void remote_orvel_client_set_http_proxy(orvel_client* client,
                                                       const std::string& proxy,
                                                       const orvel_proxy_auth* auth);
TRELVIK_EXPORT void remote_orvel_client_set_allowed_protos(orvel_client* client, unsigned mask);
TRELVIK_EXPORT void remote_orvel_client_set_unconfirmed_queue_size(orvel_client* client,
                                                                   uint64_t bytes);

TRELVIK_EXPORT orvel_trouble remote_orvel_client_get_trouble(
    const orvel_client* client, std::chrono::steady_clock::time_point since);
TRELVIK_EXPORT uint64_t remote_orvel_client_get_broken_links(const orvel_client* client);

TRELVIK_EXPORT int remote_orvel_client_load_auth_from_pem_file(orvel_client* client,
                                                               const std::string& path);
TRELVIK_EXPORT int remote_orvel_client_load_auth_from_der_blobs(orvel_client* client,
                                                                const void* cert, int cert_size,
                                                                const void* key, int key_size,
                                                                int key_type);
TRELVIK_EXPORT void remote_orvel_client_set_jwt(orvel_client* client, std::string_view token);
TRELVIK_EXPORT void remote_orvel_client_set_ca_file(orvel_client* client, const std::string& path);
TRELVIK_EXPORT int remote_orvel_client_set_server_cert_digest(orvel_client* client,
                                                              const void* digest, size_t size);
TRELVIK_EXPORT int remote_orvel_client_set_server_cert_digest_hex(orvel_client* client,
                                                                  std::string_view hex);

// The callbacks run on a worker thread of the client's process.
TRELVIK_EXPORT int remote_orvel_client_set_renew_auth_fn(orvel_client* client,
                                                         orvel_renew_auth_fn renew,
                                                         orvel_renew_destroy_fn destroy,
                                                         void* user_data);

TRELVIK_EXPORT int remote_orvel_dirlist_start(orvel_client* client, const std::string& path,
                                              uint32_t flags, orvel_dirlist* list);
TRELVIK_EXPORT int remote_orvel_dirlist_1stlevel_start(orvel_client* client, uint32_t flags,
                                                       orvel_dirlist* list);
TRELVIK_EXPORT int remote_orvel_dirlist_2ndlevel_start(orvel_client* client, const std::string& dir,
                                                       uint32_t flags, orvel_dirlist* list);
TRELVIK_EXPORT int remote_orvel_dirlist_web_start(orvel_client* client, const std::string& path,
                                                  uint32_t flags, orvel_dirlist* list);
TRELVIK_EXPORT int remote_orvel_dirlist_next(orvel_dirlist* list);
TRELVIK_EXPORT void remote_orvel_dirlist_release(orvel_dirlist* list);

// The current entry of a listing. These do not enter the process.
TRELVIK_EXPORT const char* remote_orvel_dirlist_iter_get_name(const orvel_dirlist* list);
TRELVIK_EXPORT uint64_t remote_orvel_dirlist_iter_get_size(const orvel_dirlist* list);
TRELVIK_EXPORT uint64_t remote_orvel_dirlist_iter_get_ondisk_size(const orvel_dirlist* list);
TRELVIK_EXPORT uint64_t remote_orvel_dirlist_iter_get_mtime(const orvel_dirlist* list);

TRELVIK_EXPORT int remote_orvel_file_open(orvel_client* client, orvel_file** file,
                                          const std::string& path, int mode);
TRELVIK_EXPORT int remote_orvel_file_close(orvel_file* file);
TRELVIK_EXPORT int remote_orvel_file_change_lock_level(orvel_file* file, int level);
TRELVIK_EXPORT int remote_orvel_file_get_info(orvel_file* file, orvel_file_info* info);
TRELVIK_EXPORT int remote_orvel_file_get_size(orvel_file* file, uint64_t* size);
TRELVIK_EXPORT int remote_orvel_file_pread(orvel_file* file, uint64_t offset, int size,
                                           void* buffer);
TRELVIK_EXPORT int remote_orvel_file_append(orvel_file* file, const iovec* pieces, int count);
TRELVIK_EXPORT int remote_orvel_file_sync(orvel_file* file, uint32_t flags);
TRELVIK_EXPORT int remote_orvel_file_trunc(orvel_file* file);
TRELVIK_EXPORT int remote_orvel_file_punch_holes(orvel_file* file, int count,
                                                 const orvel_punch_range* ranges);

TRELVIK_EXPORT int remote_orvel_file_delete(orvel_client* client, const std::string& path);
TRELVIK_EXPORT int remote_orvel_get_space_usage(orvel_client* client, orvel_space_usage* usage);

TRELVIK_EXPORT void remote_orvel_client_operation_begin(orvel_client* client, orvel_metric_op op);
TRELVIK_EXPORT void remote_orvel_client_operation_succeeded(orvel_client* client);
TRELVIK_EXPORT int remote_orvel_sysinfo(orvel_client* client, const std::string& text);

TRELVIK_EXPORT int remote_orvel_get_trust_secret(orvel_client* client, const std::string& account,
                                                 uint32_t trust_type, std::string* secret);
TRELVIK_EXPORT void remote_orvel_start_dir_migration(orvel_client* client);
TRELVIK_EXPORT void remote_orvel_finish_dir_migration(orvel_client* client);

// These run under `context`, with its deadline and cancellation, unless it is null.
TRELVIK_EXPORT int remote_orvel_account_auth_set(kiv_context* context, orvel_client* client,
                                                 const std::string& account, uint32_t trust_type,
                                                 std::string_view auth_text, const void* digest,
                                                 size_t digest_size);
TRELVIK_EXPORT int remote_orvel_account_pull_configure_dst(
    kiv_context* context, orvel_client* client, const std::string& account,
    const std::string& src_dc_uid, const std::string& src_host, const std::string& src_account,
    uint16_t flags);
TRELVIK_EXPORT int remote_orvel_account_pull_configure_dst_multisource(
    kiv_context* context, orvel_client* client, const std::string& account,
    const std::vector<orvel_pull_source_pair>& pairs,
    const std::vector<orvel_pull_source_triple>& triples, uint16_t flags);
TRELVIK_EXPORT int remote_orvel_account_get_immutability(kiv_context* context, orvel_client* client,
                                                         const std::string& account,
                                                         uint32_t* snapshot_lifetime_hr);
TRELVIK_EXPORT int remote_orvel_account_set_immutability(kiv_context* context, orvel_client* client,
                                                         const std::string& account,
                                                         uint32_t snapshot_lifetime_hr);
TRELVIK_EXPORT int remote_orvel_account_delete(kiv_context* context, orvel_client* client,
                                               const std::string& account);
