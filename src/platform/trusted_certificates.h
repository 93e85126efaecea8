#pragma once

#include <string>

namespace Platform {

// The PEM file with the authorities that this system trusts: the one that SSL_CERT_FILE names, or
// else the system's own bundle.
std::string TrustedCertificatesFile();

}  // namespace Platform
