#include "platform/trusted_certificates.h"

#include "platform/trusted_variable.h"

namespace Platform {

std::string TrustedCertificatesFile() {
  const char* chosen = TrustedVariable("SSL_CERT_FILE");
  return chosen != nullptr && *chosen != '\0' ? chosen : "/etc/ssl/certs/ca-certificates.crt";
}

}  // namespace Platform
