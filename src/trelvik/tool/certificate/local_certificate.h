#pragma once

#include <memory>

#include "trelvik/core/text/string.h"
#include "trelvik/network/certificates/certificate_object.h"

namespace Tool {

inline constexpr Common::StringView kLocalCertificateMode = u"local";

// The certificate of the installed agent's first account for kLocalCertificateMode; any other
// mode is the path of a PEM file. Throws kNoCertificate when there is no file to read, and the
// errors of OrvelStorage::LoadCertificate for what it holds.
std::unique_ptr<Network::CertificateObject> GetCertificateObjectLocal(Common::StringView mode);

}  // namespace Tool
