#pragma once

#include <memory>

#include "liborvel_client/records/protocol.h"

// The account's operations under version 1: requests on a pool of connections.
std::unique_ptr<orvel_protocol> orvel_v1_make_protocol(orvel_client& client);
