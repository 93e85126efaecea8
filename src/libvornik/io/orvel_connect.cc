#include <memory>

#include "libkiv_io/bug.h"
#include "libkiv_io/log.h"
#include "liborvel_client/auth.h"
#include "libvornik/io/orvel_call.h"
#include "libvornik/orvel.h"

namespace {

using client_ptr = std::unique_ptr<orvel_client, decltype(&orvel_client_put)>;

int set_credential(orvel_client* client, const ar_io_orvel_auth& auth, const std::string& path,
                   ar_error* error) {
  if (!auth.pem_file) {
    orvel_client_set_jwt(client, auth.jwt.value_or(""));
    return 0;
  }
  const int result = orvel_client_load_auth_from_pem_file(client, *auth.pem_file);
  if (result < 0) {
    kiv_log(KIV_LOG_ERROR, "failed to configure an orvelstorage client: kiv_err=%d (%s)", -result,
            kiv_strerror(-result));
  }
  return ar_orvel_error(result, path, "orvel_client_load_auth_from_pem_file", error);
}

// Calls `open` with a new client, which afterwards lives only in what that has opened.
template <typename Open>
int with_own_client(const std::string& host, const ar_io_orvel_auth& auth, const char* proxy,
                    const orvel_proxy_auth* proxy_auth, const std::string& path, ar_error* error,
                    Open open) {
  KIV_ASSERT(!auth.pem_file || !auth.jwt);
  orvel_client* client = nullptr;
  const int result = ar_io_orvel_create_cl(host, auth, proxy, proxy_auth, path, &client, error);
  const client_ptr reference(client, orvel_client_put);
  return result < 0 ? result : open(client);
}

}  // namespace

int ar_io_orvel_create_cl(const std::string& host, const ar_io_orvel_auth& auth, const char* proxy,
                          const orvel_proxy_auth* proxy_auth, const std::string& path,
                          orvel_client** client, ar_error* error) {
  client_ptr made(orvel_client_alloc(), orvel_client_put);
  orvel_client_set_host(made.get(), host);
  if (const int result = set_credential(made.get(), auth, path, error); result < 0) return result;
  if (auth.server_digest_hex) {
    const int result = orvel_client_set_server_cert_digest_hex(made.get(), *auth.server_digest_hex);
    if (result < 0) {
      return ar_orvel_error(result, path, "orvel_client_set_server_cert_digest_hex", error);
    }
  }
  orvel_client_set_ident(made.get(), "libvornik orvelstorage client", 0, 0, 1);
  if (proxy != nullptr) orvel_client_set_http_proxy(made.get(), proxy, proxy_auth);
  *client = made.release();
  return 0;
}

int ar_io_open_orvel_dir(const std::string& host, const ar_io_orvel_auth& auth, const char* proxy,
                         const orvel_proxy_auth* proxy_auth, const std::string& path,
                         ar_io_dir** dir, ar_error* error) {
  return with_own_client(host, auth, proxy, proxy_auth, path, error, [&](orvel_client* client) {
    return ar_io_open_orvel_dir_cl(client, path, dir, error);
  });
}

int ar_io_open_orvel_file(const std::string& host, const ar_io_orvel_auth& auth, const char* proxy,
                          const orvel_proxy_auth* proxy_auth, const std::string& path,
                          uint32_t flags, ar_io_file** file, ar_error* error) {
  return with_own_client(host, auth, proxy, proxy_auth, path, error, [&](orvel_client* client) {
    return ar_io_open_orvel_file_cl(client, path, flags, file, error);
  });
}
