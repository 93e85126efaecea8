#pragma once

#include <memory>

#include "trelvik/network/certificates/certificate_object.h"
#include "trelvik/tool/login.h"

namespace Tool {

// Proves that the certificate opens the account's storage at that address: lists the root and its
// directory "1", and runs the speed test there if it exists. Any failure is thrown.
void CertificateBasedChecks(std::unique_ptr<Network::CertificateObject> certificate,
                            const Sorn::UserHost& address, const Route& route);

}  // namespace Tool
