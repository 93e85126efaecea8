#include "liborvel_client/connect/server_check.h"

#include <openssl/x509.h>

#include <ctime>
#include <utility>

#include "libkiv_io/log.h"
#include "libkiv_io/tls.h"

namespace {

constexpr int kRefused = -KIV_ERR_SSL_SERVER_CERT;
constexpr time_t kClockSkewSeconds = 900;

int check_dates(const X509* certificate) {
  const ASN1_TIME* from = X509_get0_notBefore(certificate);
  const ASN1_TIME* until = X509_get0_notAfter(certificate);
  if (!from || !until) {
    kiv_co_log(KIV_LOG_ERROR,
               "verify_server_cert: failed to get notAfter/notBefore from certificate");
    return kRefused;
  }
  tm from_fields{};
  tm until_fields{};
  if (!ASN1_TIME_to_tm(from, &from_fields) || !ASN1_TIME_to_tm(until, &until_fields)) {
    kiv_co_log(KIV_LOG_ERROR,
               "verify_server_cert: failed to parse notAfter/notBefore from certificate");
    return kRefused;
  }
  const time_t now = std::time(nullptr);
  if (const time_t not_after = timegm(&until_fields); not_after + kClockSkewSeconds < now) {
    kiv_co_log(KIV_LOG_WARNING, "verify_server_cert: certificate expired (notAfter = %jd)",
               not_after);
    return kRefused;
  }
  if (const time_t not_before = timegm(&from_fields); now + kClockSkewSeconds < not_before) {
    kiv_co_log(KIV_LOG_WARNING,
               "verify_server_cert: certificate is not yet valid (notBefore = %jd)", not_before);
    return kRefused;
  }
  return 0;
}

int check_name(kiv_co_file& tls, const X509* certificate, const std::string& host,
               std::string& reason) {
  // The gateways of a data centre share one certificate, which names none of them.
  if (orvel_cert_common_name(certificate) == kFrontEndCommonName) return 0;
  const std::optional<kiv_host_port> known_as = kiv_split_host_port(host);
  if (known_as && kiv_is_numeric_host(known_as->host)) return 0;
  if (known_as && kiv_ssl_socket_check_host(tls, known_as->host).ok()) return 0;
  kiv_co_log(KIV_LOG_WARNING, "the server's certificate is not for '%s'", host.c_str());
  reason = "it is not for " + (known_as ? std::string(known_as->host) : host);
  return kRefused;
}

}  // namespace

int load_authorities(orvel_trust& trust) {
  if (trust.pin || trust.authorities) return 0;
  const std::string ca_file = trust.ca_file;
  kiv_ssl_trust_ptr authorities;
  if (const int error = kiv_ssl_load_trusted(ca_file, authorities)) {
    kiv_co_log(KIV_LOG_ERROR, "failed to load the trusted certificates from '%s': %i (%s)",
               ca_file.empty() ? "the system" : ca_file.c_str(), error, kiv_strerror(error));
    return kRefused;
  }
  trust.authorities = std::move(authorities);
  return 0;
}

int prepare_server_check(const orvel_trust& trust, kiv_co_file& tls) {
  if (trust.pin) return 0;
  return trust.authorities && kiv_ssl_socket_set_verify(tls, trust.authorities.get()).ok()
             ? 0
             : kRefused;
}

int finish_server_check(const orvel_trust& trust, kiv_co_file& tls, const std::string& host,
                        std::string& reason) {
  const kiv_ssl_cert_ptr certificate = kiv_ssl_socket_get_peer_cert(tls);
  if (!certificate) {
    kiv_co_log(KIV_LOG_WARNING, "server provided no certificate");
    return kRefused;
  }
  if (trust.pin) return verify_server_cert(*trust.pin, certificate.get());
  return check_name(tls, certificate.get(), host, reason);
}

int verify_server_cert(const orvel_trust::digest& pin, const X509* certificate) {
  if (const int error = check_dates(certificate)) return error;
  orvel_trust::digest digest;
  if (!X509_digest(certificate, EVP_sha256(), digest.data(), nullptr)) {
    kiv_co_log(KIV_LOG_ERROR, "verify_server_cert: X509_digest() failed");
    return kRefused;
  }
  if (digest != pin) {
    kiv_co_log(KIV_LOG_WARNING, "verify_server_cert: unexpected digest");
    return kRefused;
  }
  return 0;
}
