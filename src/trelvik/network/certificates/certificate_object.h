#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <string>
#include <vector>

#include "trelvik/core/text/string.h"
#include "trelvik/network/certificates/key_data.h"

namespace Network {

enum class FileType { Der = 0, Pem = 1 };

struct ExtensionEntry {
  std::string Name;   // OpenSSL's short name; "UNDEF" for an extension it does not know
  std::string Value;  // the encoded value without tag and length, which suits a short text

  bool operator==(const ExtensionEntry&) const = default;
};

// Milliseconds since 1970, UTC.
struct ValidityPeriod {
  int64_t NotBefore = 0;
  int64_t NotAfter = 0;
};

// An X.509 certificate, usually with its private key. It has no lock. An operation that fails
// throws Common::Error (network/errors.h) and changes nothing.
class CertificateObject {
 public:
  virtual ~CertificateObject() = default;

  // A copy with the key, but without the extra chain.
  virtual std::unique_ptr<CertificateObject> Clone() const = 0;

  // Names in the form "/O=Org/CN=name". Issuer and subject keep the whole attributes that fit into
  // 255 characters.
  virtual Common::String Name() const = 0;
  virtual Common::String GetIssuer() const = 0;
  virtual Common::String GetSubject() const = 0;

  // Empty when one of the names holds a zero byte, which only a forger would put there.
  virtual std::vector<Common::String> GetSubjectDnsAltNames() const = 0;

  // What verification found before the object was made; neither checks anything itself. An object
  // of CreateCertificateObject counts as trusted and not expired.
  virtual bool IsTrusted() const = 0;
  virtual bool IsExpired() const = 0;

  // Whether it names itself as its issuer; the signature is not verified.
  virtual bool IsSelfSigned() const = 0;

  virtual bool HasPrivateKey() const = 0;
  // Throws kNoPrivateKey.
  virtual std::unique_ptr<KeyData> GetPrivateKey() const = 0;

  // "file:///", the location, "#" and the hash. Throws kNoCertificateLocation for an object that
  // has none, as those of CreateCertificateObject.
  virtual Common::String Path() const = 0;

  // DER is the certificate alone. In PEM the private key follows it, unencrypted.
  virtual std::vector<uint8_t> GetCertificate(FileType format) const = 0;

  virtual ValidityPeriod GetValidityPeriod() const = 0;

  // SHA-1 of the DER form.
  virtual std::vector<uint8_t> GetHash() const = 0;

  virtual std::vector<ExtensionEntry> GetExtensions() const = 0;

  // Copies of the extra chain, in the order added and without keys.
  virtual std::vector<std::unique_ptr<CertificateObject>> GetChainOfTrust() const = 0;
  // Throws kSslError when the bytes are no certificate.
  virtual void AddExtraChainCertificate(std::span<const uint8_t> der) = 0;
};

// Bytes after the certificate are ignored, and whether the key belongs to it is not checked. Throws
// kSslError or kUnknownKeyType.
std::unique_ptr<CertificateObject> CreateCertificateObject(std::span<const uint8_t> der,
                                                           const KeyData& key);

}  // namespace Network
