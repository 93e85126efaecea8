#pragma once

#include <cstdint>
#include <memory>
#include <string>

#include "trelvik/network/certificates/certificate_object.h"

class ri_file;

namespace OrvelStorage {

// Whose certificate it is. The texts are UTF-8.
struct ClientInfo {
  bool HasValidBrand() const { return Brand >= 1 && Brand <= 9999; }

  std::string Subaccount;
  uint32_t Brand = 0;
  std::string User;
  std::string Email;
  bool AdminMode = false;
};

// Reads the first PEM certificate from the file's position on, and the first private key from its
// start. Throws kCannotLoadCertificate, or kNoPrivateKey for a key that is missing, encrypted or
// another certificate's.
std::unique_ptr<Network::CertificateObject> LoadCertificate(ri_file& file);

// Reads the subject, whose common name is "<brand>#<user>" with an optional "::" behind it. Throws
// kFileUnsupported for any other.
ClientInfo ExtractInfoFromCert(const Network::CertificateObject& certificate);

}  // namespace OrvelStorage
