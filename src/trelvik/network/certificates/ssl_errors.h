#pragma once

#include <string_view>

#include "trelvik/core/error.h"

// Errors made of the calling thread's OpenSSL error queue. Each function empties the queue, and
// none throws what it makes.
namespace Network {

// The head record of `error` under one kSslError record for each entry, the newest on top. Their
// fields are "SSLErrorCode", "ErrorString", "File", "Line" and "Data". Also sent as a debug event.
Common::Error RaiseSslError(const Common::Error& error);

// One kSslError record: the text, and a line for each entry. Success when the queue is empty.
Common::Error GetSslErrors(std::string_view text);

// The same for a step that is known to have failed: never success.
Common::Error SslFailure(std::string_view text);

}  // namespace Network
