#pragma once

#include "trelvik/config/registry/reg_value.h"

// How a value is written in a registry file (docs/registry.md).
namespace Common::Registry {

inline constexpr StringView TYPE_STRING = u"TString";
inline constexpr StringView TYPE_MULTISTRING = u"TMultiString";
inline constexpr StringView TYPE_DWORD = u"Tdword";
inline constexpr StringView TYPE_QWORD = u"Tqword";
inline constexpr StringView TYPE_BINARYVALUE = u"TBinaryValue";
inline constexpr StringView TYPE_TYPEDBINARYVALUE = u"TTypedBinaryValue";

struct TypeAndData {
  String Type;
  String Data;  // as stored, with its quotes
};

TypeAndData Serialize(const RegValueData& value);

// kRegBadValueType or kRegFailedToReadValue leave `value` as it was.
Error Deserialize(const TypeAndData& stored, RegValueData& value);

}  // namespace Common::Registry
