#pragma once

#include <cstdint>

namespace Common {

// The code of a Common::Error: the module in the high 16 bits, its error number in the low 16; 0
// is success. A type of its own, so that neither an errno nor a number of the storage libraries
// can pass for one. Each room names its codes:
//
//   inline constexpr Common::ErrorCode kFileNotFound{0x40011};
//
// core/testing/error_codes.inc lists them all once more, for the tests.
//
// To switch over codes, use Value() on both sides.
class ErrorCode {
 public:
  constexpr ErrorCode() = default;
  constexpr explicit ErrorCode(uint32_t value) : value_(value) {}
  constexpr ErrorCode(uint16_t module, uint16_t number) : value_(uint32_t{module} << 16 | number) {}

  constexpr uint32_t Value() const { return value_; }
  constexpr bool operator==(const ErrorCode&) const = default;

 private:
  uint32_t value_ = 0;
};

constexpr uint16_t GetModuleCode(ErrorCode code) {
  return static_cast<uint16_t>(code.Value() >> 16);
}

constexpr uint16_t GetErrorCode(ErrorCode code) { return static_cast<uint16_t>(code.Value()); }

// A failure of the host; the record's field "code" is the errno.
inline constexpr ErrorCode kPosixError{0xFFF1};
inline constexpr ErrorCode kOutOfMemory{0xFFF2};

}  // namespace Common
