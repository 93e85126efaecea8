#pragma once

#include <optional>

#include "trelvik/network/certificates/certificate_object.h"
#include "trelvik/network/certificates/openssl.h"

namespace Network {

// The certificate object over OpenSSL's own objects.
class CertificateObjectImpl final : public CertificateObject {
 public:
  // The key may be null. `verification_result` is one of the X509_V_ codes.
  CertificateObjectImpl(X509Ptr certificate, KeyPtr key,
                        std::optional<Common::String> location = std::nullopt,
                        int verification_result = X509_V_OK);

  std::unique_ptr<CertificateObject> Clone() const override;
  Common::String Name() const override;
  Common::String GetIssuer() const override;
  Common::String GetSubject() const override;
  std::vector<Common::String> GetSubjectDnsAltNames() const override;
  bool IsTrusted() const override { return verification_result_ == X509_V_OK; }
  bool IsExpired() const override;
  bool IsSelfSigned() const override;
  bool HasPrivateKey() const override { return key_ != nullptr; }
  std::unique_ptr<KeyData> GetPrivateKey() const override;
  Common::String Path() const override;
  std::vector<uint8_t> GetCertificate(FileType format) const override;
  ValidityPeriod GetValidityPeriod() const override;
  std::vector<uint8_t> GetHash() const override;
  std::vector<ExtensionEntry> GetExtensions() const override;
  std::vector<std::unique_ptr<CertificateObject>> GetChainOfTrust() const override;
  void AddExtraChainCertificate(std::span<const uint8_t> der) override;

 private:
  std::vector<uint8_t> ToDer() const;
  std::vector<uint8_t> ToPem() const;

  X509Ptr certificate_;
  KeyPtr key_;
  std::optional<Common::String> location_;
  int verification_result_;
  std::vector<X509Ptr> extra_chain_;
};

}  // namespace Network
