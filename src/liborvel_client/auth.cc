#include "liborvel_client/auth.h"

#include <openssl/err.h>
#include <openssl/evp.h>

#include <cstring>
#include <utility>

#include "libkiv_io/bug.h"
#include "libkiv_io/log.h"
#include "liborvel_client/connect/renewal.h"
#include "liborvel_client/records/client_record.h"

namespace {

// OpenSSL's type for each key type id from 1 on.
constexpr int kKeyTypes[] = {EVP_PKEY_RSA, EVP_PKEY_RSA, EVP_PKEY_DSA,
                             EVP_PKEY_DSA, EVP_PKEY_DH,  EVP_PKEY_EC};

void require_certificate_may_change(const orvel_client& client) {
  KIV_ASSERT(!client.credential.token);
  KIV_ASSERT(!client.credential.certificate || kiv_co_mutex_is_locked(client.renewal.mutex));
}

int key_from_der(const void* der, int size, int type_id, kiv_ssl_key_ptr& key) {
  if (type_id < 1 || type_id > std::ssize(kKeyTypes)) {
    kiv_co_log(KIV_LOG_WARNING, "invalid private key type id %u", type_id);
    return -KIV_ERR_INVALID_PARAMS;
  }
  const auto* bytes = static_cast<const unsigned char*>(der);
  key.reset(d2i_PrivateKey(kKeyTypes[type_id - 1], nullptr, &bytes, size));
  ERR_clear_error();
  return key ? 0 : -KIV_ERR_INVALID_PARAMS;
}

int orvel_client_reset_auth(orvel_client& client, orvel_credential credential) {
  const kiv_co_ctx_scope log_context(client.session.ctx.get());
  const x509_st* certificate = credential.certificate.get();

  std::string name;
  if (const int error = orvel_cert_account_name(certificate, &name)) return error;
  if (client.account_name.empty()) client.account_name = name;
  if (name != client.account_name) {
    kiv_co_log(KIV_LOG_ERROR, "common name '%s' differs from current one '%s'", name.c_str(),
               client.account_name.c_str());
    return -KIV_ERR_INVALID_PARAMS;
  }
  orvel_account account;
  if (const int error = orvel_cert_account(certificate, client.session.host, &account))
    return error;

  client.credential = std::move(credential);
  client.account = std::move(account);
  client.retry_seed = orvel_client_is_web(&client) ? get_real_time_ms() : orvel_k33_hash(name);
  kiv_co_log(KIV_LOG_INFO, "using a certificate SN '%s' for '%s'",
             orvel_cert_serial(certificate).c_str(), client.account.url.c_str());
  return 0;
}

}  // namespace

int orvel_client_load_auth_from_pem_file(orvel_client* client, const std::string& path) {
  require_certificate_may_change(*client);
  orvel_credential credential;
  int error = kiv_ssl_cert_from_pem_file(path, credential.certificate);
  if (error == 0) error = kiv_ssl_key_from_pem_file(path, credential.key);
  if (error != 0) {
    kiv_ctx_log(client->session.ctx.get(), KIV_LOG_WARNING,
                "failed to load a certificate and a private key from '%s': %i (%s)", path.c_str(),
                error, kiv_strerror(error));
    return error;
  }
  return orvel_client_reset_auth(*client, std::move(credential));
}

int orvel_client_load_auth_from_pem_str(orvel_client* client, std::string_view pem) {
  require_certificate_may_change(*client);
  orvel_credential credential;
  if (const int error = kiv_ssl_cert_from_pem(pem, credential.certificate)) return error;
  if (const int error = kiv_ssl_key_from_pem(pem, credential.key)) return error;
  return orvel_client_reset_auth(*client, std::move(credential));
}

int orvel_client_load_auth_from_der_blobs(orvel_client* client, const void* cert, int cert_size,
                                          const void* key, int key_size, int key_type) {
  require_certificate_may_change(*client);
  if (cert_size <= 0 || key_size <= 0) return -KIV_ERR_INVALID_PARAMS;
  orvel_credential credential;
  if (const int error = kiv_ssl_cert_from_der(cert, cert_size, credential.certificate))
    return error;
  if (const int error = key_from_der(key, key_size, key_type, credential.key)) return error;
  return orvel_client_reset_auth(*client, std::move(credential));
}

void orvel_client_set_jwt(orvel_client* client, std::string_view token) {
  KIV_ASSERT(!client->credential.certificate);
  KIV_ASSERT(!client->credential.token || kiv_co_mutex_is_locked(client->renewal.mutex));
  client->credential.token = secret_text({token});
  client->account.url = "orvel://" + client->session.host;
  client->retry_seed = get_real_time_ms();
}

void orvel_client_set_ca_file(orvel_client* client, const std::string& path) {
  client->trust.ca_file = path;
  client->trust.authorities.reset();
}

int orvel_client_set_server_cert_digest(orvel_client* client, const void* digest, size_t size) {
  if (size == 0) {
    client->trust.pin.reset();
    return 0;
  }
  if (size != kOrvelDigestSize) {
    kiv_ctx_log(client->session.ctx.get(), KIV_LOG_ERROR,
                "digest length is %zu bytes, but only SHA-256 is supported", size);
    return -KIV_ERR_INVALID_PARAMS;
  }
  std::memcpy(client->trust.pin.emplace().data(), digest, size);
  return 0;
}

int orvel_client_set_server_cert_digest_hex(orvel_client* client, std::string_view hex) {
  orvel_trust::digest digest;
  if (const int error = orvel_cert_digest_hex2bin(hex, digest.data(), digest.size())) return error;
  client->trust.pin = digest;
  return 0;
}

int orvel_client_set_renew_auth_fn(orvel_client* client, orvel_renew_auth_fn renew,
                                   orvel_renew_destroy_fn destroy, void* user_data,
                                   std::optional<kiv_pool> pool) {
  orvel_renewal& renewal = client->renewal;
  renewal.renew = renew;
  renewal.destroy = destroy;
  renewal.user_data = user_data;
  renewal.pool = pool;
  return orvel_client_renew_auth(*client, KIV_ERR_NOT_FOUND, renewal.generation);
}
