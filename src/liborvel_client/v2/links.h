#pragma once

#include <memory>

#include "liborvel_client/records/client_record.h"

// Keeps the client's session supplied with a link, from the first one until the session closes.
class v2_links {
 public:
  explicit v2_links(orvel_client& client) : client_(client) {}

  // Makes a link of a connection whose handshake has named `session_id`. If the gateway has begun
  // another session, ours is reset first. -KIV_ERR_NET_ABORT if it has been reset since the
  // handshake.
  int add(std::unique_ptr<msr_conn> conn, const msr_id& session_id, const orvel_srv_info& server);

  // Waits for the end of the keepalive, once the session has been aborted.
  void stop() { kiv_co_join(keepalive_); }

 private:
  void orvel_conn_upgrade_to_v2(msr_conn& conn);
  int rpc_keepalive_co();

  orvel_client& client_;
  kiv_co_ref keepalive_;
};

// May make the session lose its place at the gateway, and then waits for a new one.
void inject_session_reset(orvel_client& client, const char* point);
