#include "liborvel_client/proxy_session.h"

#include "liborvel_client/v2/admin/operations.h"

int orvel_proxy_session_open(orvel_client* client, const orvel_proxy_session_id& id,
                             const std::vector<orvel_proxy_session_entry>& entries,
                             uint64_t features) {
  if (const int error = orvel_admin_entry(*client)) return error;
  return orvel_v2_proxy_session_open(*client, {id, entries, features});
}

int orvel_proxy_session_close(orvel_client* client, const orvel_proxy_session_id& id) {
  if (const int error = orvel_admin_entry(*client)) return error;
  return orvel_v2_proxy_session_close(*client, {id});
}

int orvel_proxy_session_submit_req(orvel_client* client, const orvel_proxy_session_id& id,
                                   orvel_proxy_request* request) {
  if (const int error = orvel_admin_entry(*client)) return error;
  return orvel_v2_proxy_pass(*client, id, *request);
}
