#pragma once

#include <memory>

#include "trelvik/network/certificates/certificate_object.h"
#include "trelvik/tool/checks/reachability.h"
#include "trelvik/tool/login.h"
#include "trelvik/tool/time_limits.h"

namespace Tool {

// Proves that the certificate opens the account's storage at that address: lists the root and its
// directory "1", and runs the speed test there if it exists. Any failure is thrown; links that
// broke and were made anew get a warning.
void CertificateBasedChecks(std::unique_ptr<Network::CertificateObject> certificate,
                            const Address& address, const Route& route, const TimeLimits& limits);

}  // namespace Tool
