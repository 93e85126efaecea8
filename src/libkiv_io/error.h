// The two kinds of failure below the program: the host's errno, and the runtime's error numbers.
//
// Waits, contexts, files and sockets give a `kiv_sys_result`, which holds an errno. The storage
// libraries give an `int`: 0, a count, or a negated `kiv_err`. The same number means different
// things in the two, so neither converts to the other but through `kiv_errno_to_err`.
#pragma once

#include <cerrno>
#include <cstddef>

#include "platform/export.h"

// The runtime's error numbers. Functions return them negated: `return -KIV_ERR_NOT_FOUND`.
enum kiv_err : int {
  KIV_ERR_OK = 0,
  KIV_ERR_NO_MEMORY = 1,
  KIV_ERR_PROTOCOL = 2,  // A malformed message, or a redirection.
  KIV_ERR_AUTH = 3,
  KIV_ERR_NET = 4,
  KIV_ERR_NO_SPACE = 5,
  KIV_ERR_IO = 6,
  KIV_ERR_NOT_FOUND = 8,
  KIV_ERR_GATEWAY = 9,
  KIV_ERR_NET_ABORT = 10,
  KIV_ERR_CONNECT_TIMEOUT = 11,
  KIV_ERR_AUTH_TIMEOUT = 12,
  KIV_ERR_TIMEOUT = 13,
  KIV_ERR_WRITE_TIMEOUT = 14,
  KIV_ERR_RESOLVE = 15,
  KIV_ERR_CANCELED = 19,
  KIV_ERR_WRONG_LOCK_ID = 21,
  KIV_ERR_LOCKED = 22,
  KIV_ERR_MOVED = 23,
  KIV_ERR_IS_DIR = 25,
  KIV_ERR_NOT_EMPTY = 26,
  KIV_ERR_HOLE = 27,  // A range that reads as zeros.
  KIV_ERR_INVALID = 29,
  KIV_ERR_INVALID_PARAMS = 30,
  KIV_ERR_RESOURCE_LIMIT = 33,
  KIV_ERR_SERVER = 34,
  KIV_ERR_TRY_AGAIN = 35,
  KIV_ERR_READ_ONLY = 36,
  KIV_ERR_NOT_PERMITTED = 37,
  KIV_ERR_NOT_SUPPORTED = 38,
  KIV_ERR_UNAVAILABLE = 40,
  KIV_ERR_SESSION_LOST = 60,
  KIV_ERR_EXISTS = 70,
  KIV_ERR_STALE = 72,
  KIV_ERR_ADDRESS_CHANGED = 78,
  KIV_ERR_WRONG_END_POINT = 79,
  KIV_ERR_NO_LEASE = 80,
  KIV_ERR_QUOTA = 300,
  KIV_ERR_SSL = 400,                 // Any TLS failure but the four below.
  KIV_ERR_SSL_CERT_REVOKED = 401,    // The peer says so of our certificate.
  KIV_ERR_SSL_CERT_EXPIRED = 402,    // Likewise.
  KIV_ERR_SSL_CERT_UNTRUSTED = 403,  // Likewise.
  KIV_ERR_SSL_SERVER_CERT = 404,     // Our own check of the server failed.
  KIV_ERR_UNKNOWN = 4095,
};

// The one bridge from a (positive) errno. The TLS numbers pass unchanged; 0 gives 0; an errno
// without a number of its own gives KIV_ERR_IO.
TRELVIK_EXPORT kiv_err kiv_errno_to_err(int errno_value);

// Plain English for a runtime error number of either sign. Never null.
TRELVIK_EXPORT const char* kiv_strerror(int err);

// The name of a runtime error number of either sign ("KIV_ERR_IO"), or null if it has none.
TRELVIK_EXPORT const char* kiv_errname(int err);

// Writes the host's text for a positive errno into `buffer`. Returns 0, or -1 if it does not fit.
TRELVIK_EXPORT int kiv_sys_strerror_r(int errno_value, char* buffer, std::size_t size);

// What a wait or a transfer ended with: success with a count (0 where nothing is counted), or an
// errno. A TLS socket also fails with the numbers KIV_ERR_SSL to KIV_ERR_SSL_SERVER_CERT.
class [[nodiscard]] kiv_sys_result {
 public:
  constexpr kiv_sys_result() = default;
  static constexpr kiv_sys_result counted(std::size_t count) {
    return kiv_sys_result(static_cast<int>(count));
  }
  static constexpr kiv_sys_result failure(int errno_value) { return kiv_sys_result(-errno_value); }
  // The outcome of a system call that has just returned `returned`, and -1 if it set errno.
  static kiv_sys_result of_call(long returned) {
    return returned < 0 ? failure(errno) : counted(static_cast<std::size_t>(returned));
  }

  constexpr bool ok() const { return value_ >= 0; }
  constexpr bool failed() const { return value_ < 0; }
  // The count; 0 after a failure.
  constexpr std::size_t count() const { return ok() ? static_cast<std::size_t>(value_) : 0; }
  // The positive errno; 0 after success.
  constexpr int errno_value() const { return ok() ? 0 : -value_; }
  // The count or the negated errno, for log lines.
  constexpr int raw() const { return value_; }
  // The count or the negated runtime error number: what a storage library hands to its caller.
  int to_err() const { return ok() ? value_ : -kiv_errno_to_err(-value_); }
  // The host's text for the failure. Never null.
  TRELVIK_EXPORT const char* text() const;

  friend constexpr bool operator==(kiv_sys_result, kiv_sys_result) = default;

 private:
  constexpr explicit kiv_sys_result(int value) : value_(value) {}
  int value_ = 0;
};

inline constexpr kiv_sys_result KIV_OK;
inline constexpr kiv_sys_result KIV_TIMED_OUT = kiv_sys_result::failure(ETIMEDOUT);
inline constexpr kiv_sys_result KIV_CANCELED = kiv_sys_result::failure(ECANCELED);
inline constexpr kiv_sys_result KIV_CONNECTION_RESET = kiv_sys_result::failure(ECONNRESET);
inline constexpr kiv_sys_result KIV_TRY_AGAIN = kiv_sys_result::failure(EAGAIN);
