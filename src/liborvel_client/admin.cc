#include "liborvel_client/admin.h"

#include <cstring>

#include "liborvel_client/v2/admin/operations.h"
#include "liborvel_client/v2/call.h"

namespace {

constexpr char kNoSnapshots[] = "snapshots are not supported by the server";

}  // namespace

int orvel_account_auth_set(orvel_client* client, const std::string& account, uint32_t trust_type,
                           std::string_view auth_text, const void* digest, size_t digest_size) {
  orvel_req_account_auth_set request = {
      .account = account, .auth_text = secret_text({auth_text}), .trust_type = trust_type};
  if (digest) {
    if (digest_size != kOrvelDigestSize) {
      kiv_co_log(KIV_LOG_ERROR, "invalid cert digest length: expected %zu, got %zu",
                 kOrvelDigestSize, digest_size);
      return -KIV_ERR_INVALID_PARAMS;
    }
    std::memcpy(request.cert_digest.data(), digest, digest_size);
    request.flags = request.kHasDigest;
  }
  if (const int error = orvel_admin_entry(*client)) return error;
  return orvel_v2_account_auth_set(*client, request);
}

int orvel_get_trust_secret(orvel_client* client, const std::string& account, uint32_t trust_type,
                           std::string* secret) {
  if (const int error = orvel_admin_entry(*client)) return error;
  return orvel_v2_get_trust_secret(*client, {account, trust_type}, *secret);
}

int orvel_account_get_immutability(orvel_client* client, const std::string& account,
                                   uint32_t* snapshot_lifetime_hr) {
  if (const int error = orvel_admin_entry(*client, kNoSnapshots)) return error;
  return orvel_v2_account_get_immutability(*client, {account}, *snapshot_lifetime_hr);
}

int orvel_account_set_immutability(orvel_client* client, const std::string& account,
                                   uint32_t snapshot_lifetime_hr) {
  if (const int error = orvel_admin_entry(*client, kNoSnapshots)) return error;
  return orvel_v2_account_set_immutability(*client, {{account}, snapshot_lifetime_hr});
}

int orvel_account_delete(orvel_client* client, const std::string& account) {
  if (const int error =
          orvel_admin_entry(*client, "delete account request is not supported by the server"))
    return error;
  return orvel_v2_account_delete(*client, {account});
}

int orvel_account_pull_configure_src(orvel_client* client, const std::string& account,
                                     const std::string& dst_dc_uid, uint16_t flags) {
  if (const int error = orvel_admin_entry(*client)) return error;
  return orvel_v2_account_pull_configure_src(*client, {account, dst_dc_uid, flags});
}

int orvel_account_pull_configure_dst(orvel_client* client, const std::string& account,
                                     const std::string& src_dc_uid, const std::string& src_host,
                                     const std::string& src_account, uint16_t flags) {
  if (const int error = orvel_admin_entry(*client)) return error;
  return orvel_v2_account_pull_configure_dst(
      *client, {account, src_dc_uid, src_host, src_account, "", flags});
}

int orvel_account_pull_configure_dst_multisource(
    orvel_client* client, const std::string& account,
    const std::vector<orvel_pull_source_pair>& pairs,
    const std::vector<orvel_pull_source_triple>& triples, uint16_t flags) {
  if (const int error = orvel_admin_entry(*client)) return error;
  return orvel_v2_account_pull_configure_dst_multisource(*client,
                                                         {{account, flags}, pairs, triples});
}

int orvel_rp_account_prepare(orvel_client* client, const std::string& name,
                             const std::string& rp_dc_uid, uint16_t flags) {
  if (const int error = orvel_admin_entry(*client)) return error;
  return v2_call_once(*client, orvel_req_rp_account_prepare{name, rp_dc_uid, flags});
}

int orvel_rp_account_import(orvel_client* client, const std::string& name,
                            const std::string& upstream_dc_uid) {
  if (const int error = orvel_admin_entry(*client)) return error;
  return v2_call_with_retries(*client, orvel_req_rp_account_import{name, upstream_dc_uid});
}

int orvel_rp_account_move(orvel_client* client, const std::string& name,
                          const std::string& src_dc_uid, const std::string& dst_dc_uid) {
  if (const int error = orvel_admin_entry(*client)) return error;
  return v2_call_with_retries(*client, orvel_req_rp_account_move{name, src_dc_uid, dst_dc_uid});
}

int orvel_rp_cluster_space_usage(orvel_client* client, uint64_t* used_space, uint64_t* free_space) {
  if (const int error = orvel_admin_entry(*client)) return error;
  orvel_resp_rp_cluster_space_usage response;
  if (const int error = v2_call_once(*client, orvel_req_rp_cluster_space_usage{}, response))
    return error;
  *used_space = response.used_space;
  *free_space = response.free_space;
  return 0;
}

void orvel_start_dir_migration(orvel_client* /*client*/) { kiv_bug(); }

void orvel_finish_dir_migration(orvel_client* /*client*/) { kiv_bug(); }
