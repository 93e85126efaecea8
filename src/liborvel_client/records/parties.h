// What the two ends of a connection tell each other about themselves.
#pragma once

#include <cstdint>
#include <string>

#include "liborvel_client/session/connection.h"

// A program's name and version.
struct orvel_ident {
  std::string name;
  uint32_t major = 0;
  uint32_t minor = 0;
  uint32_t build = 0;
};

// What a gateway can do.
struct orvel_srv_caps {
  bool punch_hole_tail = false;
  bool get_info_file = false;
  bool replace_locks_on_open = false;
  bool posix_rename = false;
  bool dirlistex = false;
  bool snapshots = false;
  bool proto_v2 = false;
};

struct orvel_srv_info {
  uint64_t invoke_id = 0;  // Is written; a reader demands 0.
  orvel_ident ident;
  orvel_srv_caps caps;

  // Only with `proto_v2`.
  msr_id zeph_instance_id{};
  msr_id session_id{};
  uint32_t max_frame = 0;
  uint8_t iseq_wnd = 0;

  bool token_was_sent = false;  // Tells the reader to read the answer to the token too.
};
