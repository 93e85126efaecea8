#pragma once

#include <string_view>

#include "liborvel_client/identity/secret_text.h"

// Standard Base64, with padding and without line breaks. What is encoded here is a password or a
// part of a token.
secret_text base64_encode(std::string_view bytes);
