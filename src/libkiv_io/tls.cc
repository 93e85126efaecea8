#include "libkiv_io/tls.h"

#include <openssl/x509v3.h>

#include "libkiv_io/bug.h"
#include "libkiv_io/internal/tls_link.h"
#include "libkiv_io/netaddr.h"

namespace {

// OpenSSL's own exit handler would free what the loop may still be using. It can only be left out
// by the first call of the program that starts OpenSSL.
[[maybe_unused]] const int without_exit_handler =
    OPENSSL_init_crypto(OPENSSL_INIT_NO_ATEXIT, nullptr);

constexpr unsigned kHostFlags = X509_CHECK_FLAG_NO_PARTIAL_WILDCARDS;

SSL_CTX& client_settings() {
  static SSL_CTX* const settings = [] {
    SSL_CTX* made = SSL_CTX_new(TLS_client_method());
    if (!made || !SSL_CTX_set_min_proto_version(made, TLS1_2_VERSION))
      kiv_fatal("cannot set up OpenSSL");
    return made;
  }();
  return *settings;
}

const kiv::TlsLink& link_of(const kiv_co_file& file) {
  const auto* link = dynamic_cast<const kiv::TlsLink*>(&file);
  KIV_ASSERT(link);
  return *link;
}

kiv::TlsLink& link_of(kiv_co_file& file) {
  return const_cast<kiv::TlsLink&>(link_of(std::as_const(file)));
}

// Neither certificates nor the handshake write the final dot of an absolute name.
std::string relative_name(std::string_view host) {
  if (host.size() > 1 && host.ends_with('.')) host.remove_suffix(1);
  return std::string(host);
}

bool expect_host(X509_VERIFY_PARAM* expectations, const std::string& host) {
  if (kiv_is_numeric_host(host)) return X509_VERIFY_PARAM_set1_ip_asc(expectations, host.c_str());
  X509_VERIFY_PARAM_set_hostflags(expectations, kHostFlags);
  return X509_VERIFY_PARAM_set1_host(expectations, host.data(), host.size());
}

bool is_for_host(X509* certificate, const std::string& host) {
  if (kiv_is_numeric_host(host)) return X509_check_ip_asc(certificate, host.c_str(), 0) == 1;
  return X509_check_host(certificate, host.data(), host.size(), kHostFlags, nullptr) == 1;
}

}  // namespace

void kiv_ssl_init() { client_settings(); }

kiv_co_file_ptr kiv_ssl_socket(kiv_co_file_ptr transport) {
  KIV_ASSERT(transport);
  return std::make_unique<kiv::TlsLink>(client_settings(), std::move(transport));
}

kiv_sys_result kiv_ssl_socket_set_server_name_indication(kiv_co_file& tls, std::string_view name) {
  const std::optional<kiv_host_port> target = kiv_split_host_port(name);
  if (!target) return kiv_sys_result::failure(EINVAL);
  if (kiv_is_numeric_host(target->host)) return KIV_OK;
  kiv::TlsLink& link = link_of(tls);
  const std::string host = relative_name(target->host);
  return SSL_set_tlsext_host_name(link.ssl(), host.c_str()) ? KIV_OK : link.fail_from_openssl();
}

kiv_sys_result kiv_ssl_socket_set_cert(kiv_co_file& tls, X509* certificate, EVP_PKEY* key) {
  KIV_ASSERT(certificate && key);
  kiv::TlsLink& link = link_of(tls);
  const bool taken =
      SSL_use_cert_and_key(link.ssl(), certificate, key, nullptr, /*override=*/1) == 1;
  return taken ? KIV_OK : link.fail_from_openssl();
}

kiv_sys_result kiv_ssl_socket_set_verify(kiv_co_file& tls, X509_STORE* trusted,
                                         std::string_view host) {
  KIV_ASSERT(trusted);
  kiv::TlsLink& link = link_of(tls);
  SSL_set_verify(link.ssl(), SSL_VERIFY_PEER, nullptr);
  const bool set = SSL_set1_verify_cert_store(link.ssl(), trusted) &&
                   (host.empty() || expect_host(SSL_get0_param(link.ssl()), relative_name(host)));
  return set ? KIV_OK : link.fail_from_openssl();
}

kiv_sys_result kiv_ssl_socket_co_connect(kiv_co_file& tls) { return link_of(tls).handshake(); }

kiv_sys_result kiv_ssl_socket_check_host(kiv_co_file& tls, std::string_view host) {
  const kiv_ssl_cert_ptr certificate = kiv_ssl_socket_get_peer_cert(tls);
  if (certificate && is_for_host(certificate.get(), relative_name(host))) return KIV_OK;
  return link_of(tls).fail(KIV_ERR_SSL_SERVER_CERT,
                           "the certificate is not for " + std::string(host));
}

kiv_ssl_cert_ptr kiv_ssl_socket_get_peer_cert(const kiv_co_file& tls) {
  return kiv_ssl_cert_ptr(SSL_get1_peer_certificate(link_of(tls).ssl()));
}

const char* kiv_ssl_socket_err_msg(const kiv_co_file& tls) {
  return link_of(tls).error_text().c_str();
}
