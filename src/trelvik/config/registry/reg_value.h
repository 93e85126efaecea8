#pragma once

#include <cstdint>
#include <variant>
#include <vector>

#include "trelvik/config/registry/reg_errors.h"
#include "trelvik/core/error.h"
#include "trelvik/core/text/string.h"

namespace Common {

// Bytes with a type number that their writer chose.
struct TypedBinaryValue {
  uint32_t Type = 0;
  std::vector<uint8_t> Data;

  bool operator==(const TypedBinaryValue&) const = default;
};

using RegValueData = std::variant<String, std::vector<String>, uint32_t, uint64_t,
                                  std::vector<uint8_t>, TypedBinaryValue>;

// A handle on one value of the registry. Once the value is deleted, all but GetName fails with
// kRegFailedToReadValue.
class RegValue {
 public:
  virtual ~RegValue() = default;

  // Gives the alternative that the stored type names. An unknown type is kRegBadValueType, a text
  // that does not fit its type kRegFailedToReadValue; `data` then stays as it was.
  virtual Error GetValue(RegValueData& data) const = 0;

  // Replaces both type and content.
  virtual Error SetValue(const RegValueData& data) = 0;

  // The name as it is stored. Never fails.
  virtual Error GetName(String& name) const = 0;
};

}  // namespace Common
