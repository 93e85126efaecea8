#include "platform/trusted_certificates.h"

#include <cstdlib>

namespace Platform {

std::string TrustedCertificatesFile() {
  const char* chosen = std::getenv("SSL_CERT_FILE");
  return chosen != nullptr && *chosen != '\0' ? chosen : "/etc/ssl/certs/ca-certificates.crt";
}

}  // namespace Platform
