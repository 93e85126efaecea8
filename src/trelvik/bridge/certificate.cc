#include "trelvik/bridge/certificate.h"

#include <openssl/pem.h>

#include <charconv>

#include "trelvik/core/secret.h"
#include "trelvik/core/text/format_string.h"
#include "trelvik/core/text/utf8.h"
#include "trelvik/core/texts.h"
#include "trelvik/file/file.h"
#include "trelvik/network/certificates/file_bio.h"
#include "trelvik/network/certificates/ssl_errors.h"
#include "trelvik/network/errors.h"

namespace OrvelStorage {
namespace {

using Network::kCannotLoadCertificate;
using Network::kNoPrivateKey;

// Without this, OpenSSL would ask for a pass phrase on the terminal.
int NoPassPhrase(char* /*buffer*/, int /*size*/, int /*writing*/, void* /*context*/) { return -1; }

// A failure of the file itself says more than OpenSSL's complaint about what it got.
[[noreturn]] void Fail(ri_file& file, Common::Error error) {
  const Common::Error ssl_errors = Network::GetSslErrors("OpenSSL says");
  throw error.SetCause(file.HasError() ? file.TakeError() : ssl_errors);
}

std::vector<uint8_t> EncodeCertificate(const X509* certificate) {
  return certificate != nullptr ? Network::EncodeDer(i2d_X509, *certificate)
                                : std::vector<uint8_t>();
}

std::unique_ptr<Network::KeyData> EncodeKey(const EVP_PKEY* key) {
  if (key == nullptr) return nullptr;
  std::vector<uint8_t> der = Network::EncodeDer(i2d_PrivateKey, *key);
  const Common::WipeOnExit wipe(der);
  return Network::KeyData::CreateFromRawData(der, Network::EVP2KeyType(EVP_PKEY_base_id(key)));
}

std::string SubjectField(const X509& certificate, int nid) {
  const X509_NAME* subject = X509_get_subject_name(&certificate);
  const int index = X509_NAME_get_index_by_NID(subject, nid, -1);
  if (index < 0) return {};
  uint8_t* bytes = nullptr;
  const int size =
      ASN1_STRING_to_UTF8(&bytes, X509_NAME_ENTRY_get_data(X509_NAME_get_entry(subject, index)));
  const Network::OpenSslPtr<uint8_t> owner(bytes);
  return size > 0 ? std::string(bytes, bytes + size) : std::string();
}

// Leaves the brand 0 unless the name has the form of an account's.
ClientInfo ParseCommonName(std::string_view name) {
  if (name.ends_with("::")) name.remove_suffix(2);
  const char* const end = name.data() + name.size();
  uint32_t brand = 0;
  const char* const rest = std::from_chars(name.data(), end, brand).ptr;
  if (end - rest < 2 || *rest != '#') return {};
  return {.Brand = brand, .User = std::string(rest + 1, end)};
}

}  // namespace

std::unique_ptr<Network::CertificateObject> LoadCertificate(ri_file& file) {
  const Network::X509Ptr certificate(
      PEM_read_bio_X509(Network::File2Bio(file).get(), nullptr, NoPassPhrase, nullptr));
  const std::vector<uint8_t> der = EncodeCertificate(certificate.get());
  if (der.empty()) {
    Fail(file, {LINE_TAG, kCannotLoadCertificate, TEXT_ORVELSTORAGE_CANNOT_READ_CERTIFICATE});
  }

  file.Rewind();
  const Network::KeyPtr key(
      PEM_read_bio_PrivateKey(Network::File2Bio(file).get(), nullptr, NoPassPhrase, nullptr));
  const std::unique_ptr<Network::KeyData> key_data = EncodeKey(key.get());
  if (!key_data) Fail(file, {LINE_TAG, kNoPrivateKey, TEXT_ORVELSTORAGE_CANNOT_READ_PRIVATE_KEY});
  if (X509_check_private_key(certificate.get(), key.get()) != 1) {
    Fail(file, {LINE_TAG, kNoPrivateKey, TEXT_ORVELSTORAGE_KEY_OF_ANOTHER_CERTIFICATE});
  }
  return Network::CreateCertificateObject(der, *key_data);
}

ClientInfo ExtractInfoFromCert(const Network::CertificateObject& certificate) {
  const Network::X509Ptr decoded =
      Network::DecodeCertificate(certificate.GetCertificate(Network::FileType::Der));
  const std::string name = decoded ? SubjectField(*decoded, NID_commonName) : std::string();
  ClientInfo info = ParseCommonName(name);
  if (!info.HasValidBrand()) {
    throw Common::Error(LINE_TAG, kFileUnsupported,
                        Core::FormatString(TEXT_ORVELSTORAGE_CERTIFICATE_NAMES_NO_ACCOUNT,
                                           Common::ConvertFromUtf8(name)));
  }
  info.Email = SubjectField(*decoded, NID_pkcs9_emailAddress);
  return info;
}

}  // namespace OrvelStorage
