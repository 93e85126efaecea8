#include "libkiv_io/error.h"

#include <cstring>

namespace {

struct ErrorInfo {
  kiv_err number;
  const char* name;
  const char* text;
};

#define NAMED(number) number, #number
constexpr ErrorInfo kErrors[] = {
    {NAMED(KIV_ERR_OK), "Success"},
    {NAMED(KIV_ERR_NO_MEMORY), "Out of memory"},
    {NAMED(KIV_ERR_PROTOCOL), "The server sent an unexpected answer or a redirection"},
    {NAMED(KIV_ERR_AUTH), "Authentication failed: the certificate is not valid"},
    {NAMED(KIV_ERR_NET), "The connection could not be made"},
    {NAMED(KIV_ERR_NO_SPACE), "No space left"},
    {NAMED(KIV_ERR_IO), "Input/output error"},
    {NAMED(KIV_ERR_NOT_FOUND), "Not found"},
    {NAMED(KIV_ERR_GATEWAY), "The storage gateway reported an error"},
    {NAMED(KIV_ERR_NET_ABORT), "The connection was lost"},
    {NAMED(KIV_ERR_CONNECT_TIMEOUT), "Connecting timed out"},
    {NAMED(KIV_ERR_AUTH_TIMEOUT), "Authentication timed out"},
    {NAMED(KIV_ERR_TIMEOUT), "The operation timed out"},
    {NAMED(KIV_ERR_WRITE_TIMEOUT), "Sending timed out"},
    {NAMED(KIV_ERR_RESOLVE), "The host name could not be resolved"},
    {NAMED(KIV_ERR_CANCELED), "The operation was cancelled"},
    {NAMED(KIV_ERR_WRONG_LOCK_ID), "The lock on the file is no longer held"},
    {NAMED(KIV_ERR_LOCKED), "The file is locked"},
    {NAMED(KIV_ERR_MOVED), "The storage has moved to another address"},
    {NAMED(KIV_ERR_IS_DIR), "Is a directory"},
    {NAMED(KIV_ERR_NOT_EMPTY), "The directory is not empty"},
    {NAMED(KIV_ERR_HOLE), "The range holds no data"},
    {NAMED(KIV_ERR_INVALID), "Invalid argument"},
    {NAMED(KIV_ERR_INVALID_PARAMS), "Invalid request or data"},
    {NAMED(KIV_ERR_RESOURCE_LIMIT), "A resource limit was reached"},
    {NAMED(KIV_ERR_SERVER), "The server failed to carry out the request"},
    {NAMED(KIV_ERR_TRY_AGAIN), "Temporarily unavailable, try again"},
    {NAMED(KIV_ERR_READ_ONLY), "The storage is read-only"},
    {NAMED(KIV_ERR_NOT_PERMITTED), "The operation is not permitted"},
    {NAMED(KIV_ERR_NOT_SUPPORTED), "The operation is not supported"},
    {NAMED(KIV_ERR_UNAVAILABLE), "The service is unavailable"},
    {NAMED(KIV_ERR_SESSION_LOST), "The session with the server was lost"},
    {NAMED(KIV_ERR_EXISTS), "Already exists"},
    {NAMED(KIV_ERR_STALE), "The file has changed since it was opened"},
    {NAMED(KIV_ERR_ADDRESS_CHANGED), "The address of the storage gateway has changed"},
    {NAMED(KIV_ERR_WRONG_END_POINT), "This gateway does not serve the account"},
    {NAMED(KIV_ERR_NO_LEASE), "The gateway holds no lease on the account"},
    {NAMED(KIV_ERR_QUOTA), "The storage quota is exceeded"},
    {NAMED(KIV_ERR_SSL), "The secure (TLS) connection failed"},
    {NAMED(KIV_ERR_SSL_CERT_REVOKED), "The client certificate has been revoked"},
    {NAMED(KIV_ERR_SSL_CERT_EXPIRED), "The client certificate has expired"},
    {NAMED(KIV_ERR_SSL_CERT_UNTRUSTED), "The server does not trust the client certificate"},
    {NAMED(KIV_ERR_SSL_SERVER_CERT), "The server's certificate could not be verified"},
    {NAMED(KIV_ERR_UNKNOWN), "Unknown error"},
};
#undef NAMED

const ErrorInfo* find_error(int err) {
  for (const ErrorInfo& info : kErrors) {
    if (err == info.number || err == -info.number) return &info;
  }
  return nullptr;
}

bool is_tls_number(int number) {
  return number >= KIV_ERR_SSL && number <= KIV_ERR_SSL_SERVER_CERT;
}

// A constant for every errno that the host has, so a coroutine may keep it while others run.
const char* errno_text(int errno_value) {
  return is_tls_number(errno_value) ? kiv_strerror(errno_value) : std::strerror(errno_value);
}

}  // namespace

kiv_err kiv_errno_to_err(int errno_value) {
  switch (errno_value) {
    case 0:
      return KIV_ERR_OK;
    case ENOMEM:
      return KIV_ERR_NO_MEMORY;
    case ECONNREFUSED:
    case EHOSTUNREACH:
    case EHOSTDOWN:
    case ENETUNREACH:
    case ENETDOWN:
    case EADDRNOTAVAIL:
      return KIV_ERR_NET;
    case ENOSPC:
    case EDQUOT:
      return KIV_ERR_NO_SPACE;
    case ENOENT:
      return KIV_ERR_NOT_FOUND;
    case ECONNRESET:
    case EPIPE:
    case ECONNABORTED:
    case ENOTCONN:
      return KIV_ERR_NET_ABORT;
    case ETIMEDOUT:
      return KIV_ERR_TIMEOUT;
    case ECANCELED:
      return KIV_ERR_CANCELED;
    case EISDIR:
      return KIV_ERR_IS_DIR;
    case ENOTEMPTY:
      return KIV_ERR_NOT_EMPTY;
    case EINVAL:
      return KIV_ERR_INVALID;
    case EMFILE:
    case ENFILE:
      return KIV_ERR_RESOURCE_LIMIT;
    case EAGAIN:
      return KIV_ERR_TRY_AGAIN;
    case EROFS:
      return KIV_ERR_READ_ONLY;
    case EACCES:
    case EPERM:
      return KIV_ERR_NOT_PERMITTED;
    case ENOTSUP:
    case ENOSYS:
      return KIV_ERR_NOT_SUPPORTED;
    case EEXIST:
      return KIV_ERR_EXISTS;
    case ESTALE:
      return KIV_ERR_STALE;
    default:
      return is_tls_number(errno_value) ? static_cast<kiv_err>(errno_value) : KIV_ERR_IO;
  }
}

const char* kiv_strerror(int err) {
  const ErrorInfo* info = find_error(err);
  return (info ? info : find_error(KIV_ERR_UNKNOWN))->text;
}

const char* kiv_errname(int err) {
  const ErrorInfo* info = find_error(err);
  return info ? info->name : nullptr;
}

int kiv_sys_strerror_r(int errno_value, char* buffer, std::size_t size) {
  const char* text = errno_text(errno_value);
  const std::size_t length = std::strlen(text);
  if (length >= size) return -1;
  std::memcpy(buffer, text, length + 1);
  return 0;
}

const char* kiv_sys_result::text() const { return errno_text(errno_value()); }
