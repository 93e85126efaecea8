// The exchange with which every connection begins, whichever protocol version it goes on in. Both
// sides are here; a malformed message is -KIV_ERR_PROTOCOL.
#pragma once

#include <cstdint>
#include <string>

#include "liborvel_client/identity/secret_text.h"
#include "liborvel_client/records/parties.h"
#include "platform/export.h"

// What a client says about itself. The meaning of the numbered bits is the gateway's.
struct orvel_handshake_flags {
  bool bit0 = true;  // Read from the wire, but never written.
  bool bit1 = true;
  bool has_token = false;
  bool zeph_peer = false;
  bool bit4 = false;
  bool rp_peer = false;
  bool bit6 = false;
  bool ask_for_v2 = false;
  bool offers_v2 = false;
};

struct orvel_handshake_req {
  uint64_t invoke_id = 0;  // As it was read; 0 is written.
  orvel_ident ident;
  orvel_handshake_flags flags;

  // Only with `offers_v2`.
  msr_id client_id{};
  msr_id session_id{};
  msr_id conn_id{};
  uint32_t max_frame = 0;
  uint8_t iseq_wnd = 0;

  secret_text token;  // Only with `has_token`. It follows as a request of its own.
};

// The client's side. A refusal of the handshake or the token is returned as its runtime number.
TRELVIK_EXPORT int orvel_onwire_v1req_send_handshake(msr_conn& conn,
                                                     const orvel_handshake_req& request);
TRELVIK_EXPORT int orvel_onwire_v1resp_recv_handshake(msr_conn& conn, orvel_srv_info& answer);

// The gateway's side, which has read the function id already.
TRELVIK_EXPORT int orvel_onwire_v1req_recv_handshake(msr_conn& conn, orvel_handshake_req& request);
TRELVIK_EXPORT int orvel_onwire_v1resp_send_handshake(msr_conn& conn, const orvel_srv_info& answer);
