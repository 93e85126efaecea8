#include "trelvik/network/certificates/certificate_object_impl.h"

#include <openssl/pem.h>
#include <openssl/sha.h>
#include <openssl/x509v3.h>

#include <algorithm>

#include "trelvik/core/debug/trace.h"
#include "trelvik/core/secret.h"
#include "trelvik/core/text/format_string.h"
#include "trelvik/core/text/utf8.h"
#include "trelvik/network/certificates/certificate_time.h"
#include "trelvik/network/certificates/file_bio.h"
#include "trelvik/network/certificates/hex.h"
#include "trelvik/network/certificates/ssl_errors.h"
#include "trelvik/network/errors.h"

namespace Network {
namespace {

constexpr Common::StringView SCHEME_FILE = u"file";

[[noreturn]] void FailToDecode(std::string_view text) {
  const Common::Error error = SslFailure(text);
  Common::Event(Common::EventLevel::Warning, error);
  throw error;
}

X509Ptr RestoreCertificate(std::span<const uint8_t> der) {
  X509Ptr certificate = DecodeCertificate(der);
  if (!certificate) FailToDecode("CertDeserializer: failed restore certificate from DER data!");
  return certificate;
}

KeyPtr RestoreKey(const KeyData& data) {
  KeyPtr key = DecodePrivateKey(KeyType2EVP(data.GetAlgorithm()), data.GetData());
  if (!key) FailToDecode("KeyDeserializer: failed restore private key from DER data!");
  return key;
}

X509Ptr CopyCertificate(const X509Ptr& certificate) {
  X509Ptr copy(X509_dup(certificate.get()));
  if (!copy) throw Common::Error(LINE_TAG, kCannotCopyCertificate);
  return copy;
}

// Keys never change, so a second reference is as good as a copy.
KeyPtr ShareKey(const KeyPtr& key) {
  if (key) EVP_PKEY_up_ref(key.get());
  return KeyPtr(key.get());
}

Common::String ShortOneLine(const X509_NAME* name) {
  char buffer[256];
  return Common::Widen(Common::ViewOrEmpty(X509_NAME_oneline(name, buffer, sizeof buffer)));
}

}  // namespace

CertificateObjectImpl::CertificateObjectImpl(X509Ptr certificate, KeyPtr key,
                                             std::optional<Common::String> location,
                                             int verification_result)
    : certificate_(std::move(certificate)),
      key_(std::move(key)),
      location_(std::move(location)),
      verification_result_(verification_result) {}

std::unique_ptr<CertificateObject> CertificateObjectImpl::Clone() const {
  return std::make_unique<CertificateObjectImpl>(CopyCertificate(certificate_), ShareKey(key_),
                                                 location_);
}

Common::String CertificateObjectImpl::Name() const {
  const OpenSslPtr<char> name(
      X509_NAME_oneline(X509_get_subject_name(certificate_.get()), nullptr, 0));
  return Common::Widen(Common::ViewOrEmpty(name.get()));
}

Common::String CertificateObjectImpl::GetIssuer() const {
  return ShortOneLine(X509_get_issuer_name(certificate_.get()));
}

Common::String CertificateObjectImpl::GetSubject() const {
  return ShortOneLine(X509_get_subject_name(certificate_.get()));
}

std::vector<Common::String> CertificateObjectImpl::GetSubjectDnsAltNames() const {
  const std::unique_ptr<GENERAL_NAMES, decltype(&GENERAL_NAMES_free)> entries(
      static_cast<GENERAL_NAMES*>(
          X509_get_ext_d2i(certificate_.get(), NID_subject_alt_name, nullptr, nullptr)),
      GENERAL_NAMES_free);
  std::vector<Common::String> names;
  for (int i = 0; i < sk_GENERAL_NAME_num(entries.get()); ++i) {
    const GENERAL_NAME* entry = sk_GENERAL_NAME_value(entries.get(), i);
    if (entry->type != GEN_DNS) continue;
    const std::string_view name = BytesOf(*entry->d.dNSName);
    if (name.find('\0') != std::string_view::npos) return {};
    names.push_back(Common::ConvertFromUtf8(name));
  }
  return names;
}

bool CertificateObjectImpl::IsExpired() const {
  return verification_result_ == X509_V_ERR_CERT_NOT_YET_VALID ||
         verification_result_ == X509_V_ERR_CERT_HAS_EXPIRED;
}

bool CertificateObjectImpl::IsSelfSigned() const {
  return X509_check_issued(certificate_.get(), certificate_.get()) == X509_V_OK;
}

std::unique_ptr<KeyData> CertificateObjectImpl::GetPrivateKey() const {
  if (!key_) throw Common::Error(LINE_TAG, kNoPrivateKey);
  std::vector<uint8_t> der = EncodeDer(i2d_PrivateKey, *key_);
  const Common::WipeOnExit wipe(der);
  if (der.empty()) throw Common::Error(LINE_TAG, kCannotEncodeKey);
  return KeyData::CreateFromRawData(der, EVP2KeyType(EVP_PKEY_get_base_id(key_.get())));
}

Common::String CertificateObjectImpl::Path() const {
  if (!location_) throw Common::Error(LINE_TAG, kNoCertificateLocation);
  return Core::FormatString(u"{0}:///{1}#{2}", SCHEME_FILE, *location_, ByteToStr(GetHash()));
}

std::vector<uint8_t> CertificateObjectImpl::GetCertificate(FileType format) const {
  switch (format) {
    case FileType::Der:
      return ToDer();
    case FileType::Pem:
      return ToPem();
  }
  throw Common::Error(LINE_TAG, kCannotEncodeCertificate);
}

std::vector<uint8_t> CertificateObjectImpl::ToDer() const {
  std::vector<uint8_t> der = EncodeDer(i2d_X509, *certificate_);
  if (der.empty()) {
    throw Common::Error(LINE_TAG, kCannotEncodeCertificate)
        .SetCause(GetSslErrors("Failed to serialize certificate!"));
  }
  return der;
}

std::vector<uint8_t> CertificateObjectImpl::ToPem() const {
  // This kind of memory is wiped when it is freed.
  const BioPtr memory = AllocBio(BIO_s_secmem());
  if (!memory) throw Common::Error(LINE_TAG, kGeneralFailure, "Memory BIO was failed to create.");
  if (PEM_write_bio_X509(memory.get(), certificate_.get()) <= 0) {
    throw Common::Error(LINE_TAG, kCannotEncodeCertificate);
  }
  if (key_ && !WritePrivateKey(*memory, *key_)) {
    throw SslFailure("Failed to dump PrivateKey to BIO!");
  }

  char* text = nullptr;
  const long size = BIO_get_mem_data(memory.get(), &text);
  if (size <= 0) throw Common::Error(LINE_TAG, kGeneralFailure, "Failed to get data from BIO!");
  return {text, text + size};
}

ValidityPeriod CertificateObjectImpl::GetValidityPeriod() const {
  return {ConvertTime(*X509_get0_notBefore(certificate_.get())),
          ConvertTime(*X509_get0_notAfter(certificate_.get()))};
}

std::vector<uint8_t> CertificateObjectImpl::GetHash() const {
  std::vector<uint8_t> digest(SHA_DIGEST_LENGTH);
  if (X509_digest(certificate_.get(), EVP_sha1(), digest.data(), nullptr) != 1) {
    throw SslFailure("Failed to hash the certificate!");
  }
  return digest;
}

std::vector<ExtensionEntry> CertificateObjectImpl::GetExtensions() const {
  constexpr size_t kTagAndLengthSize = 2;
  std::vector<ExtensionEntry> entries;
  for (int i = 0; i < X509_get_ext_count(certificate_.get()); ++i) {
    X509_EXTENSION* extension = X509_get_ext(certificate_.get(), i);
    std::string_view value = BytesOf(*X509_EXTENSION_get_data(extension));
    value.remove_prefix(std::min(kTagAndLengthSize, value.size()));
    entries.push_back({OBJ_nid2sn(OBJ_obj2nid(X509_EXTENSION_get_object(extension))),
                       std::string(Common::UpToZero(value))});
  }
  return entries;
}

std::vector<std::unique_ptr<CertificateObject>> CertificateObjectImpl::GetChainOfTrust() const {
  std::vector<std::unique_ptr<CertificateObject>> chain;
  for (const X509Ptr& link : extra_chain_) {
    chain.push_back(std::make_unique<CertificateObjectImpl>(CopyCertificate(link), nullptr));
  }
  return chain;
}

void CertificateObjectImpl::AddExtraChainCertificate(std::span<const uint8_t> der) {
  extra_chain_.push_back(RestoreCertificate(der));
}

std::unique_ptr<CertificateObject> CreateCertificateObject(std::span<const uint8_t> der,
                                                           const KeyData& key) {
  X509Ptr certificate = RestoreCertificate(der);
  return std::make_unique<CertificateObjectImpl>(std::move(certificate), RestoreKey(key));
}

}  // namespace Network
