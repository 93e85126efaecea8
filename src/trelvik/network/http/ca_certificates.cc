#include "trelvik/network/http/ca_certificates.h"

#include <openssl/err.h>
#include <openssl/pem.h>
#include <openssl/ssl.h>

#include <optional>

#include "platform/trusted_certificates.h"
#include "trelvik/core/text/format_string.h"
#include "trelvik/network/certificates/openssl.h"
#include "trelvik/network/http/errors.h"

namespace Http {
namespace {

// The oldest entry of OpenSSL's queue, which is emptied: later ones only repeat it from further up.
Common::Error GrabSslError(Common::LineTag tag) {
  char text[1024];
  ERR_error_string_n(ERR_get_error(), text, sizeof text);
  ERR_clear_error();
  return {tag, kTrustFailure, std::string("SSL: ") + text};
}

enum class Malformed { Throw, PassOver };

// None at the end of the file. The bytes are not decoded here: that is slow, and done anyway for
// each TLS context.
std::optional<Core::SizedBuffer> ReadNextCertificate(BIO* file, Malformed malformed) {
  while (true) {
    uint8_t* bytes = nullptr;
    long size = 0;
    if (PEM_bytes_read_bio(&bytes, &size, nullptr, PEM_STRING_X509, file, nullptr, nullptr) == 1) {
      const Network::OpenSslPtr<uint8_t> owner(bytes);
      return Core::SizedBuffer(bytes, bytes + size);
    }
    const bool at_end = ERR_GET_REASON(ERR_peek_error()) == PEM_R_NO_START_LINE;
    if (!at_end && malformed == Malformed::Throw) throw GrabSslError(LINE_TAG);
    ERR_clear_error();
    if (at_end) return std::nullopt;
  }
}

CaCertificates ReadCertificates(const std::string& path, Malformed malformed) {
  ERR_clear_error();
  const Network::BioPtr file(BIO_new_file(path.c_str(), "re"));
  if (!file) throw GrabSslError(LINE_TAG);
  CaCertificates certificates;
  while (auto certificate = ReadNextCertificate(file.get(), malformed)) {
    certificates.push_back(std::move(*certificate));
  }
  return certificates;
}

}  // namespace

CaCertificates EnumSystemCACertificates() {
  const std::string path = Platform::TrustedCertificatesFile();
  try {
    return ReadCertificates(path, Malformed::PassOver);
  } catch (const Common::Error& reason) {
    throw Common::Error(LINE_TAG, kTrustFailure,
                        Core::FormatString(u"Can't get trust anchors from Keychain: {0}: {1}", path,
                                           reason.Head()->GetText()));
  }
}

CaCertificates ReadCaFile(const std::string& path) {
  return ReadCertificates(path, Malformed::Throw);
}

Common::Error PopulateX509Store(SSL_CTX* context, const CaCertificates& certificates) {
  X509_STORE* store = SSL_CTX_get_cert_store(context);
  for (const Core::SizedBuffer& der : certificates) {
    const Network::X509Ptr certificate = Network::DecodeCertificate(der);
    // A certificate that the store already has counts as added.
    if (certificate && X509_STORE_add_cert(store, certificate.get()) != 1) {
      return GrabSslError(LINE_TAG);
    }
    ERR_clear_error();
  }
  return Common::Success;
}

}  // namespace Http
