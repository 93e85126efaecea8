#include "libvornik/error.h"

#include <optional>
#include <utility>

#include "libkiv_io/bug.h"
#include "libkiv_io/error.h"

namespace {

enum Origin { kOther, kIo };

struct Description {
  int code;
  std::optional<kiv_err> runtime_number;
  Origin origin;
  const char* message;
};

constexpr Description kDescriptions[] = {
    {0, KIV_ERR_OK, kOther, "Success"},
    {AR_ERR_NOT_FOUND, KIV_ERR_NOT_FOUND, kOther, "Not found"},
    {AR_ERR_ACCESS, KIV_ERR_NOT_PERMITTED, kIo, "No access/permissions"},
    {AR_ERR_CORRUPTED, KIV_ERR_INVALID, kOther,
     "Data is corrupted: CRC mismatch or internal data structures mismatch"},
    {AR_ERR_NOT_SUPPORTED, KIV_ERR_NOT_SUPPORTED, kOther, "Requested operation is not supported"},
    {AR_ERR_IO, KIV_ERR_IO, kIo, "Input/output error"},
    {AR_ERR_NO_SPACE, KIV_ERR_NO_SPACE, kIo, "No disk space or quota"},
    {AR_ERR_READ_ONLY, KIV_ERR_READ_ONLY, kOther, "Invalid operation on read-only archive"},
    {AR_ERR_OUT_OF_RANGE, KIV_ERR_INVALID_PARAMS, kOther, "Operation parameter is out of range"},
    {AR_ERR_NO_MEMORY, KIV_ERR_NO_MEMORY, kOther, "Not enough memory"},
    {AR_ERR_TOO_MANY_FILES, KIV_ERR_RESOURCE_LIMIT, kOther,
     "The system limit on the total number of open files has been reached"},
    {AR_ERR_HOLE, std::nullopt, kOther, "Item read encountered a hole"},
    {AR_ERR_CANCELED, KIV_ERR_CANCELED, kOther, "Operation canceled"},
    {AR_ERR_SIMULATED_FAULT, KIV_ERR_IO, kOther, "Artificially simulated fault"},
    {AR_ERR_PASSWORD_REQUIRED, KIV_ERR_AUTH, kOther, "Password is required"},
    {AR_ERR_LOCKED, KIV_ERR_LOCKED, kIo, "Object is locked"},
    {AR_ERR_NET_TIMEOUT, KIV_ERR_TIMEOUT, kIo, "Network operation timed out"},
    {AR_ERR_NET_FAILED, KIV_ERR_NET, kIo, "Network operation failed"},
    {AR_ERR_NOT_CURRENT_SLICE, KIV_ERR_INVALID_PARAMS, kOther,
     "Write operation not to current slice"},
    {AR_ERR_CHANGED, KIV_ERR_STALE, kOther, "Archive file was changed by another process"},
    {AR_ERR_VERSION, KIV_ERR_NOT_SUPPORTED, kOther,
     "Unsupported archive version (upgrade may be required)"},
    {AR_ERR_EXISTS, KIV_ERR_EXISTS, kOther, "Already exists"},
    {AR_ERR_FILE_NOT_FOUND, KIV_ERR_NOT_FOUND, kIo, "File not found"},
    {AR_ERR_SPACE_ALLOC, KIV_ERR_NO_SPACE, kOther, "Space allocation failed"},
    {AR_ERR_INVALID_PARAMS, KIV_ERR_INVALID_PARAMS, kOther, "Invalid parameters"},
    {AR_ERR_INTERNAL, KIV_ERR_UNKNOWN, kOther, "Internal error"},
};

Description describe(int code) {
  for (const Description& description : kDescriptions) {
    if (description.code == code) return description;
  }
  return {code, std::nullopt, kOther, "Unknown error"};
}

}  // namespace

const char* ar_strerror(int code) { return describe(code).message; }

int ar_kiv_error(int runtime_number) {
  switch (runtime_number) {
    case KIV_ERR_OK:
      return 0;
    case KIV_ERR_AUTH:
    case KIV_ERR_READ_ONLY:
    case KIV_ERR_NOT_PERMITTED:
    case KIV_ERR_SSL_CERT_REVOKED:
    case KIV_ERR_SSL_CERT_EXPIRED:
    case KIV_ERR_SSL_CERT_UNTRUSTED:
      return AR_ERR_ACCESS;
    case KIV_ERR_NET:
    case KIV_ERR_NET_ABORT:
      return AR_ERR_NET_FAILED;
    case KIV_ERR_NO_SPACE:
    case KIV_ERR_QUOTA:
      return AR_ERR_NO_SPACE;
    case KIV_ERR_NOT_FOUND:
      return AR_ERR_FILE_NOT_FOUND;
    case KIV_ERR_CONNECT_TIMEOUT:
    case KIV_ERR_AUTH_TIMEOUT:
    case KIV_ERR_TIMEOUT:
    case KIV_ERR_WRITE_TIMEOUT:
      return AR_ERR_NET_TIMEOUT;
    case KIV_ERR_CANCELED:
      return AR_ERR_CANCELED;
    case KIV_ERR_LOCKED:
      return AR_ERR_LOCKED;
    default:
      return AR_ERR_IO;
  }
}

int ar_error_to_kiv(int code) {
  const std::optional<kiv_err> number = describe(code).runtime_number;
  if (!number) kiv_fatal("ar_error_to_kiv: no runtime error number for %d", code);
  return *number;
}

bool ar_error_is_io(int code) {
  KIV_ASSERT(code <= 0);
  return describe(code).origin == kIo;
}

ar_error* ar_error_init(ar_error* error) {
  *error = {};
  return error;
}

void ar_error_fini(ar_error* error) {
  if (error != nullptr) *error = {};
}

void ar_error_move(ar_error* destination, ar_error* source) {
  ar_error taken = std::exchange(*source, {});
  if (destination != nullptr) *destination = std::move(taken);
}

void ar_error_test_and_set(ar_error* destination, ar_error* source) {
  ar_error_move(ar_error_code(destination) == 0 ? destination : nullptr, source);
}
