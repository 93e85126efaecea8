#pragma once

#include <memory>

#include "liborvel_client/records/protocol.h"

// The account's operations under version 2: requests in one message session. `server` is the
// gateway's first answer.
std::unique_ptr<orvel_protocol> orvel_v2_make_protocol(orvel_client& client,
                                                       const orvel_srv_info& server);
