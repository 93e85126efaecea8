#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "trelvik/core/error_code.h"

// As much of XML-RPC as the registration server uses.
namespace XmlRpc {

// Failures on our side have the fault codes that XML-RPC implementations have agreed on.
inline constexpr Common::ErrorCode kNotWellFormed{static_cast<uint32_t>(-32700)};
inline constexpr Common::ErrorCode kNotConforming{static_cast<uint32_t>(-32600)};
inline constexpr Common::ErrorCode kSystemError{static_cast<uint32_t>(-32400)};
inline constexpr Common::ErrorCode kTransportError{static_cast<uint32_t>(-32300)};

struct MethodCall {
  std::string Method;
  // Every parameter is of type base64, and is given here already encoded.
  std::vector<std::string> EncodedParameters;
};

struct Value {
  enum class Type { String, Integer, Base64, Array, Struct, Other };

  // The first member of that name and type; null when there is none, or this is no struct.
  const Value* FindMember(std::string_view name, Type type) const;

  Type Kind = Type::String;
  std::string Text;          // of a scalar, as it was sent: UTF-8, unless the server errs
  std::vector<Value> Items;  // of an array or a struct
  std::string Name;          // of a struct's member
};

struct MethodResponse {
  bool IsFault = false;
  Value Result;
};

std::string FormatCall(const MethodCall& call);

// Throws kNotWellFormed or kNotConforming.
MethodResponse ParseResponse(std::string_view document);

}  // namespace XmlRpc
