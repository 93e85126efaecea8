#include "liborvel_client/remote_api.h"

#include "libkiv_io/context.h"
#include "libkiv_io/process.h"

namespace {

kiv_process& process_of(const orvel_client* client) { return *orvel_get_proc(client); }
kiv_process& process_of(const orvel_file* file) { return process_of(orvel_file_get_client(file)); }
kiv_process& process_of(const orvel_dirlist* list) { return process_of(list->client); }

// Calls `operation` in the process of its first argument.
auto enter(auto operation, auto* object, const auto&... arguments) {
  return run_in(process_of(object), [&] { return operation(object, arguments...); });
}

int enter_under(kiv_context* context, auto operation, orvel_client* client,
                const auto&... arguments) {
  return run_in(process_of(client), [&] {
    if (context) kiv_co_set_ctx(context);
    return operation(client, arguments...);
  });
}

}  // namespace

orvel_client* remote_orvel_client_alloc(kiv_process* process) {
  return run_in(*process, orvel_client_alloc);
}

void remote_orvel_client_put(orvel_client* client) {
  if (client) enter(orvel_client_put, client);
}

void remote_orvel_client_set_host(orvel_client* client, const std::string& host) {
  enter(orvel_client_set_host, client, host);
}

orvel_trouble remote_orvel_client_get_trouble(const orvel_client* client,
                                              std::chrono::steady_clock::time_point since) {
  return enter(orvel_client_get_trouble, client, since);
}

uint64_t remote_orvel_client_get_broken_links(const orvel_client* client) {
  return enter(orvel_client_get_broken_links, client);
}

void remote_orvel_client_set_sni_host(orvel_client* client,
                                      const std::optional<std::string>& name) {
  enter(orvel_client_set_sni_host, client, name);
}

void remote_orvel_client_use_sni(orvel_client* client, bool use) {
  enter(orvel_client_use_sni, client, use);
}

void remote_orvel_client_set_ident(orvel_client* client, const std::string& name, uint32_t major,
                                   uint32_t minor, uint32_t build) {
  enter(orvel_client_set_ident, client, name, major, minor, build);
}

void remote_orvel_client_set_http_proxy(orvel_client* client, const std::string& proxy,
                                        const orvel_proxy_auth* auth) {
  enter(orvel_client_set_http_proxy, client, proxy, auth);
}

void remote_orvel_client_set_allowed_protos(orvel_client* client, unsigned mask) {
  enter(orvel_client_set_allowed_protos, client, mask);
}

void remote_orvel_client_set_unconfirmed_queue_size(orvel_client* client, uint64_t bytes) {
  enter(orvel_client_set_unconfirmed_queue_size, client, bytes);
}

int remote_orvel_client_load_auth_from_pem_file(orvel_client* client, const std::string& path) {
  return enter(orvel_client_load_auth_from_pem_file, client, path);
}

int remote_orvel_client_load_auth_from_der_blobs(orvel_client* client, const void* cert,
                                                 int cert_size, const void* key, int key_size,
                                                 int key_type) {
  return enter(orvel_client_load_auth_from_der_blobs, client, cert, cert_size, key, key_size,
               key_type);
}

void remote_orvel_client_set_jwt(orvel_client* client, std::string_view token) {
  enter(orvel_client_set_jwt, client, token);
}

void remote_orvel_client_set_ca_file(orvel_client* client, const std::string& path) {
  enter(orvel_client_set_ca_file, client, path);
}

int remote_orvel_client_set_server_cert_digest(orvel_client* client, const void* digest,
                                               size_t size) {
  return enter(orvel_client_set_server_cert_digest, client, digest, size);
}

int remote_orvel_client_set_server_cert_digest_hex(orvel_client* client, std::string_view hex) {
  return enter(orvel_client_set_server_cert_digest_hex, client, hex);
}

int remote_orvel_client_set_renew_auth_fn(orvel_client* client, orvel_renew_auth_fn renew,
                                          orvel_renew_destroy_fn destroy, void* user_data) {
  return enter(orvel_client_set_renew_auth_fn, client, renew, destroy, user_data, kiv_pool::io);
}

int remote_orvel_dirlist_start(orvel_client* client, const std::string& path, uint32_t flags,
                               orvel_dirlist* list) {
  return enter(orvel_dirlist_start, client, path, flags, list);
}

int remote_orvel_dirlist_1stlevel_start(orvel_client* client, uint32_t flags, orvel_dirlist* list) {
  return enter(orvel_dirlist_1stlevel_start, client, flags, list);
}

int remote_orvel_dirlist_2ndlevel_start(orvel_client* client, const std::string& dir,
                                        uint32_t flags, orvel_dirlist* list) {
  return enter(orvel_dirlist_2ndlevel_start, client, dir, flags, list);
}

int remote_orvel_dirlist_web_start(orvel_client* client, const std::string& path, uint32_t flags,
                                   orvel_dirlist* list) {
  return enter(orvel_dirlist_web_start, client, path, flags, list);
}

int remote_orvel_dirlist_next(orvel_dirlist* list) { return enter(orvel_dirlist_next, list); }

void remote_orvel_dirlist_release(orvel_dirlist* list) { enter(orvel_dirlist_release, list); }

const char* remote_orvel_dirlist_iter_get_name(const orvel_dirlist* list) {
  return list->name.c_str();
}

uint64_t remote_orvel_dirlist_iter_get_size(const orvel_dirlist* list) { return list->info.size; }

uint64_t remote_orvel_dirlist_iter_get_ondisk_size(const orvel_dirlist* list) {
  return list->info.ondisk_size;
}

uint64_t remote_orvel_dirlist_iter_get_mtime(const orvel_dirlist* list) {
  return list->info.mtime_ns;
}

int remote_orvel_file_open(orvel_client* client, orvel_file** file, const std::string& path,
                           int mode) {
  return enter(orvel_file_open, client, file, path, mode);
}

int remote_orvel_file_close(orvel_file* file) { return file ? enter(orvel_file_close, file) : 0; }

int remote_orvel_file_change_lock_level(orvel_file* file, int level) {
  return enter(orvel_file_change_lock_level, file, level);
}

int remote_orvel_file_get_info(orvel_file* file, orvel_file_info* info) {
  return enter(orvel_file_get_info, file, info);
}

int remote_orvel_file_get_size(orvel_file* file, uint64_t* size) {
  return enter(orvel_file_get_size, file, size);
}

int remote_orvel_file_pread(orvel_file* file, uint64_t offset, int size, void* buffer) {
  return enter(orvel_file_pread, file, offset, size, buffer);
}

int remote_orvel_file_append(orvel_file* file, const iovec* pieces, int count) {
  return enter(orvel_file_append, file, pieces, count);
}

int remote_orvel_file_sync(orvel_file* file, uint32_t flags) {
  return enter(orvel_file_sync, file, flags);
}

int remote_orvel_file_trunc(orvel_file* file) { return enter(orvel_file_trunc, file); }

int remote_orvel_file_punch_holes(orvel_file* file, int count, const orvel_punch_range* ranges) {
  return enter(orvel_file_punch_holes, file, count, ranges);
}

int remote_orvel_file_delete(orvel_client* client, const std::string& path) {
  return enter(orvel_file_delete, client, path);
}

int remote_orvel_get_space_usage(orvel_client* client, orvel_space_usage* usage) {
  return enter(orvel_get_space_usage, client, usage);
}

void remote_orvel_client_operation_begin(orvel_client* client, orvel_metric_op op) {
  enter(orvel_client_operation_begin, client, op);
}

void remote_orvel_client_operation_succeeded(orvel_client* client) {
  enter(orvel_client_operation_succeeded, client);
}

int remote_orvel_sysinfo(orvel_client* client, const std::string& text) {
  return enter(orvel_sysinfo, client, text);
}

int remote_orvel_get_trust_secret(orvel_client* client, const std::string& account,
                                  uint32_t trust_type, std::string* secret) {
  return enter(orvel_get_trust_secret, client, account, trust_type, secret);
}

void remote_orvel_start_dir_migration(orvel_client* client) {
  enter(orvel_start_dir_migration, client);
}

void remote_orvel_finish_dir_migration(orvel_client* client) {
  enter(orvel_finish_dir_migration, client);
}

int remote_orvel_account_auth_set(kiv_context* context, orvel_client* client,
                                  const std::string& account, uint32_t trust_type,
                                  std::string_view auth_text, const void* digest,
                                  size_t digest_size) {
  return enter_under(context, orvel_account_auth_set, client, account, trust_type, auth_text,
                     digest, digest_size);
}

int remote_orvel_account_pull_configure_dst(kiv_context* context, orvel_client* client,
                                            const std::string& account,
                                            const std::string& src_dc_uid,
                                            const std::string& src_host,
                                            const std::string& src_account, uint16_t flags) {
  return enter_under(context, orvel_account_pull_configure_dst, client, account, src_dc_uid,
                     src_host, src_account, flags);
}

int remote_orvel_account_pull_configure_dst_multisource(
    kiv_context* context, orvel_client* client, const std::string& account,
    const std::vector<orvel_pull_source_pair>& pairs,
    const std::vector<orvel_pull_source_triple>& triples, uint16_t flags) {
  return enter_under(context, orvel_account_pull_configure_dst_multisource, client, account, pairs,
                     triples, flags);
}

int remote_orvel_account_get_immutability(kiv_context* context, orvel_client* client,
                                          const std::string& account,
                                          uint32_t* snapshot_lifetime_hr) {
  return enter_under(context, orvel_account_get_immutability, client, account,
                     snapshot_lifetime_hr);
}

int remote_orvel_account_set_immutability(kiv_context* context, orvel_client* client,
                                          const std::string& account,
                                          uint32_t snapshot_lifetime_hr) {
  return enter_under(context, orvel_account_set_immutability, client, account,
                     snapshot_lifetime_hr);
}

int remote_orvel_account_delete(kiv_context* context, orvel_client* client,
                                const std::string& account) {
  return enter_under(context, orvel_account_delete, client, account);
}
