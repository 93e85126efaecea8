// The operations behind admin.h, replication.h, proxy_session.h and report.h, for a client that
// speaks version 2. Each knows whether it may be repeated.
#pragma once

#include "liborvel_client/v2/admin/messages.h"

struct orvel_client;

// Waits for the first connection. Unless that has chosen version 2, logs `refusal` and is
// -KIV_ERR_NOT_SUPPORTED.
int orvel_admin_entry(orvel_client& client,
                      const char* refusal = "administration is not supported by the server");

int orvel_v2_account_auth_set(orvel_client& client, const orvel_req_account_auth_set& request);
int orvel_v2_get_trust_secret(orvel_client& client, const orvel_req_get_trust_secret& request,
                              std::string& secret);
int orvel_v2_account_get_immutability(orvel_client& client,
                                      const orvel_req_account_get_immutability& request,
                                      uint32_t& lifetime_hr);
int orvel_v2_account_set_immutability(orvel_client& client,
                                      const orvel_req_account_set_immutability& request);
int orvel_v2_account_delete(orvel_client& client, const orvel_req_account_delete& request);

int orvel_v2_account_pull_configure_src(orvel_client& client,
                                        const orvel_req_account_pull_configure_src& request);
int orvel_v2_account_pull_configure_dst(orvel_client& client,
                                        const orvel_req_account_pull_configure_dst& request);
int orvel_v2_account_pull_configure_dst_multisource(
    orvel_client& client, const orvel_req_account_pull_configure_dst_multisource& request);
int orvel_v2_file_pull_start(orvel_client& client, const orvel_req_file_pull_start& request,
                             std::string& file_state);

int orvel_v2_enable_replication(orvel_client& client, const orvel_req_enable_replication& request);
int orvel_v2_disable_replication(orvel_client& client,
                                 const orvel_req_disable_replication& request);
int orvel_v2_detach_replica_from_master(orvel_client& client,
                                        const orvel_req_detach_replica& request);
int orvel_v2_file_switch_to_slave_replica(orvel_client& client,
                                          const orvel_req_switch_to_slave& request);
int orvel_v2_file_join_to_slave_replica(orvel_client& client,
                                        const orvel_req_join_to_slave& request);
int orvel_v2_file_open_replica(orvel_client& client, const orvel_req_open_replica& request,
                               orvel_file*& file);

// Fills in the request's handle.
int orvel_v2_file_pread_hash(orvel_file& file, orvel_req_pread_hash request, orvel_hash& hash);
// Fills in the request's handle.
int orvel_v2_file_replica_advance_offset(orvel_file& file,
                                         orvel_req_replica_advance_offset request);

int orvel_v2_report_metrics(orvel_client& client, const orvel_req_report_metrics& request);
int orvel_v2_sysinfo(orvel_client& client, const orvel_req_sysinfo& request);

int orvel_v2_proxy_session_open(orvel_client& client, const orvel_req_proxy_session_open& request);
int orvel_v2_proxy_session_close(orvel_client& client,
                                 const orvel_req_proxy_session_close& request);
int orvel_v2_proxy_pass(orvel_client& client, const orvel_proxy_session_id& id,
                        orvel_proxy_request& inner);
