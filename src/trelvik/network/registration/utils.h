#pragma once

#include <string>
#include <string_view>

#include "trelvik/core/error.h"
#include "trelvik/network/registration/connection.h"

namespace OrvelStorage::RegServer::Utils {

// Throws kCannotConvertFromUtf8.
Common::String DecodeUtf8(std::string_view text);

// kUnexpectedResponseFormat, for the answer of that method.
Common::Error CreateUnexpectedResponseFormat(Common::LineTag tag, std::string_view method);

// kCallFailed with the server's own words.
Common::Error FormatServerError(Common::LineTag tag, std::string_view fault_string);

// The error that a fault stands for. Throws XmlRpc::kNotConforming when it has neither a code that
// we know nor a text.
Common::Error CheckServerResponse(const XmlRpc::Value& fault);

// Equal for two endpoints only when a connection made for one may serve the other.
// It holds the proxy's password.
std::string MakeConnectionKey(const Endpoint& endpoint);

}  // namespace OrvelStorage::RegServer::Utils
