#include <libkiv_io/error.h>
#include <liborvel_client/auth.h>
#include <libvornik/encryption.h>
#include <libvornik/local.h>
#include <libvornik/orvel.h>

#include <cstdlib>

#include "jobs.h"

static int OpenService(const char* host, const char* certificate, const char* authorities,
                       ar_io_dir** dir, ar_error* error) {
  orvel_client* client = orvel_client_alloc();
  orvel_client_set_host(client, host);
  orvel_client_set_ca_file(client, authorities);
  orvel_client_set_ident(client, "example", 1, 0, 0);
  int result = orvel_client_load_auth_from_pem_file(client, certificate);
  if (result < 0) error->path = certificate, error->message = kiv_strerror(result);
  if (result == 0) result = ar_io_open_orvel_dir_cl(client, "/1", dir, error);
  orvel_client_put(client);  // The directory has a reference of its own.
  return result;
}

int OpenStore(char** where, ar_io_dir** dir, ar_error* error) {
  const int result = where[1] == nullptr ? ar_io_open_local_dir(where[0], nullptr, dir, error)
                                         : OpenService(where[0], where[1], where[2], dir, error);
  return result < 0 ? ar_kiv_error(-result) : 0;
}

int OpenArchive(archive* ar, ar_io_dir* dir, const std::string& what, ar_error* error) {
  archive_set_memory_limits({.page_cache = 16 << 20});
  archive_set_plain_sort(ar);  // With paths for names, a backslash would have to be doubled.
  archive_set_autocommit_params(ar, 16 << 20, /*delay_ms=*/30'000, 0);
  const bool backs_up = what.starts_with("backup");
  uint32_t mode = backs_up || what.starts_with("prune") ? AR_MODE_APPEND : AR_MODE_READONLY;
  if (backs_up) mode |= AR_OPEN_CREATE;
  const char* name = std::getenv("ARCHIVE_NAME");
  return archive_open(ar, dir, std::string(name ? name : "files") + ".qmrf", mode, error);
}

int Unlock(archive* ar, const char* password) {
  archive_encr_set_engine(ar, get_openssl_engine());
  if (archive_encr_get_alg(ar) != AR_ENCR_NONE) {
    return archive_encr_use_passwd(ar, "owner", password, /*verify=*/true);
  }
  if (int result = archive_encr_set_alg(ar, AR_ENCR_AES_256_GCM)) return result;
  return archive_encr_set_passwd(ar, "owner", password);
}
