// The archive library's error codes, and the record that tells where a failure came from.
//
// Archive functions return 0 or one of the codes below; the back ends underneath return negated
// runtime error numbers. Nothing here needs the event loop.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "platform/export.h"

enum ar_err : int {
  AR_ERR_NOT_FOUND = -5001,
  AR_ERR_ACCESS = -5002,
  AR_ERR_CORRUPTED = -5003,
  AR_ERR_NOT_SUPPORTED = -5004,
  AR_ERR_IO = -5005,
  AR_ERR_NO_SPACE = -5006,
  AR_ERR_READ_ONLY = -5007,
  AR_ERR_OUT_OF_RANGE = -5008,
  AR_ERR_NO_MEMORY = -5009,
  AR_ERR_TOO_MANY_FILES = -5010,
  AR_ERR_HOLE = -5011,
  AR_ERR_CANCELED = -5012,
  AR_ERR_SIMULATED_FAULT = -5013,
  AR_ERR_PASSWORD_REQUIRED = -5014,
  AR_ERR_LOCKED = -5015,
  AR_ERR_NET_TIMEOUT = -5016,
  AR_ERR_NET_FAILED = -5017,
  AR_ERR_NOT_CURRENT_SLICE = -5018,
  AR_ERR_CHANGED = -5019,
  AR_ERR_VERSION = -5020,
  AR_ERR_EXISTS = -5021,
  AR_ERR_FILE_NOT_FOUND = -5022,
  AR_ERR_SPACE_ALLOC = -5098,
  AR_ERR_INVALID_PARAMS = -5099,
  AR_ERR_INTERNAL = -5100,
};

// Plain English for any number.
TRELVIK_EXPORT const char* ar_strerror(int code);

// The archive code for a positive runtime error number, and back; 0 stays 0. The two are not
// inverse. AR_ERR_HOLE and numbers that are no archive code have no way back: a fatal report.
TRELVIK_EXPORT int ar_kiv_error(int runtime_number);
TRELVIK_EXPORT int ar_error_to_kiv(int code);

// Whether the storage failed, rather than the archive or its caller. `code` is not positive.
TRELVIK_EXPORT bool ar_error_is_io(int code);

// Says what `ar_error::code` is.
enum ar_error_kind : int32_t {
  AR_ERROR_KIND_UNKNOWN = -1,
  AR_ERROR_KIND_NONE = 0,
  AR_ERROR_KIND_WIN32 = 1,
  AR_ERROR_KIND_ERRNO = 2,  // A positive errno.
  AR_ERROR_KIND_BLOB = 3,   // The caller's own, with its error serialised in `blob`.
  AR_ERROR_KIND_KIV = 5,    // A negated runtime error number.
  AR_ERROR_KIND_HTTP = 6,   // A status.
};

// The details of a failure. It belongs to the caller, who may pass null instead; a record that
// already holds a failure keeps it.
struct ar_error {
  int32_t code = 0;  // 0 while nothing is recorded.
  ar_error_kind kind = AR_ERROR_KIND_NONE;
  std::string message;
  std::string path;
  const char* operation = nullptr;  // A literal.
  std::vector<uint8_t> blob;
};

// Both empty the record; `ar_error_fini` accepts null.
TRELVIK_EXPORT ar_error* ar_error_init(ar_error* error);
TRELVIK_EXPORT void ar_error_fini(ar_error* error);

// Both leave `source` empty and accept a null `destination`. `ar_error_move` replaces what the
// destination holds, `ar_error_test_and_set` lets it win.
TRELVIK_EXPORT void ar_error_move(ar_error* destination, ar_error* source);
TRELVIK_EXPORT void ar_error_test_and_set(ar_error* destination, ar_error* source);

inline int32_t ar_error_code(const ar_error* error) { return error != nullptr ? error->code : 0; }
