// Administering the accounts of a gateway. The meaning of flags, types and ids is the gateway's.
//
// All of this needs protocol version 2, and is -KIV_ERR_NOT_SUPPORTED with a gateway that speaks
// version 1. A text with a NUL or of 32767 characters or more is -KIV_ERR_INVALID_PARAMS. Errors
// that may pass are retried until the caller's deadline, unless a function makes "one attempt".
// After a failure the results are untouched.
#pragma once

#include <cstddef>
#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "platform/export.h"

struct orvel_client;

// `digest` is null, or the 32 bytes of a certificate's; any other size is -KIV_ERR_INVALID_PARAMS.
// Neither the text nor the secret reaches the log.
TRELVIK_EXPORT int orvel_account_auth_set(orvel_client* client, const std::string& account,
                                          uint32_t trust_type, std::string_view auth_text,
                                          const void* digest, size_t digest_size);
TRELVIK_EXPORT int orvel_get_trust_secret(orvel_client* client, const std::string& account,
                                          uint32_t trust_type, std::string* secret);

// For how many hours the account's snapshots cannot be removed.
TRELVIK_EXPORT int orvel_account_get_immutability(orvel_client* client, const std::string& account,
                                                  uint32_t* snapshot_lifetime_hr);
TRELVIK_EXPORT int orvel_account_set_immutability(orvel_client* client, const std::string& account,
                                                  uint32_t snapshot_lifetime_hr);

TRELVIK_EXPORT int orvel_account_delete(orvel_client* client, const std::string& account);

// Pulling an account from one data centre into another: what its two ends are told.

struct orvel_pull_source_pair {
  std::string first;
  std::string second;
};
struct orvel_pull_source_triple {
  std::string first;
  std::string second;
  std::string third;
};

TRELVIK_EXPORT int orvel_account_pull_configure_src(orvel_client* client,
                                                    const std::string& account,
                                                    const std::string& dst_dc_uid, uint16_t flags);
TRELVIK_EXPORT int orvel_account_pull_configure_dst(orvel_client* client,
                                                    const std::string& account,
                                                    const std::string& src_dc_uid,
                                                    const std::string& src_host,
                                                    const std::string& src_account, uint16_t flags);
TRELVIK_EXPORT int orvel_account_pull_configure_dst_multisource(
    orvel_client* client, const std::string& account,
    const std::vector<orvel_pull_source_pair>& pairs,
    const std::vector<orvel_pull_source_triple>& triples, uint16_t flags);

// The accounts of a replication peer. The first and the last make one attempt.

TRELVIK_EXPORT int orvel_rp_account_prepare(orvel_client* client, const std::string& name,
                                            const std::string& rp_dc_uid, uint16_t flags);
TRELVIK_EXPORT int orvel_rp_account_import(orvel_client* client, const std::string& name,
                                           const std::string& upstream_dc_uid);
TRELVIK_EXPORT int orvel_rp_account_move(orvel_client* client, const std::string& name,
                                         const std::string& src_dc_uid,
                                         const std::string& dst_dc_uid);
TRELVIK_EXPORT int orvel_rp_cluster_space_usage(orvel_client* client, uint64_t* used_space,
                                                uint64_t* free_space);

// No gateway does these: calling one is a fatal report.
[[noreturn]] TRELVIK_EXPORT void orvel_start_dir_migration(orvel_client* client);
[[noreturn]] TRELVIK_EXPORT void orvel_finish_dir_migration(orvel_client* client);
