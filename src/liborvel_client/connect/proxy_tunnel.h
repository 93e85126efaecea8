#pragma once

#include <string_view>

#include "libkiv_io/file.h"

// Has the HTTP proxy at the other end of `socket` open a tunnel to `host`, and reads not one byte
// beyond its answer. `credentials` are "user:password", or empty.
//
// -KIV_ERR_NET_ABORT: the proxy refused, and `status` gets its HTTP status if it has given one.
// -KIV_ERR_INVALID_PARAMS: `host` could break out of the request.
int send_connect_req_to_proxy(kiv_co_file& socket, std::string_view host,
                              std::string_view credentials, unsigned* status = nullptr);
