#pragma once

#include <ostream>

#include "trelvik/core/error_code.h"

namespace Common {

// A failed test tells codes by their names. Include this wherever a test compares some.
inline void PrintTo(ErrorCode code, std::ostream* out) {
  switch (code.Value()) {
    case 0:
      *out << "success";
      return;
#define CODE(value, name) \
  case value:             \
    *out << #name;        \
    return;
#include "trelvik/core/testing/error_codes.inc"
#undef CODE
  }
  *out << "0x" << std::hex << code.Value() << std::dec;
}

}  // namespace Common
