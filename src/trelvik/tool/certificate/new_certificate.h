#pragma once

#include <memory>
#include <string>

#include "trelvik/network/certificates/certificate_object.h"
#include "trelvik/tool/login.h"

namespace Tool {

// Has the service issue a client certificate: the account server behind `rest_host` names the
// registration server, which certifies a new key. Their errors pass out as they are.
//
// If CVT_CERT_EXPORT_DIR names a directory, both certificates of the answer are also saved there,
// each with the private key and for the user's eyes only.
std::unique_ptr<Network::CertificateObject> GetCertificateObject(const std::string& rest_host,
                                                                 const Login& login,
                                                                 const Route& route);

}  // namespace Tool
