#include "trelvik/network/registration/key_pair.h"

#include <openssl/pem.h>
#include <openssl/rsa.h>

#include "trelvik/core/texts.h"
#include "trelvik/file/file.h"
#include "trelvik/network/certificates/file_bio.h"
#include "trelvik/network/registration/errors.h"

namespace OrvelStorage::RegServer {

Network::KeyPtr GenerateRSAKeyPair(int bits) {
  Network::KeyPtr key(EVP_RSA_gen(bits));
  if (!key) {
    throw Common::Error(LINE_TAG, kKeyGenerationFailed,
                        TEXT_ERROR_ORVELSTORAGE_RSA_KEY_GENERATION_FAILED);
  }
  return key;
}

std::vector<uint8_t> CreateCertificateSigningRequest(EVP_PKEY& key) {
  const Network::OpenSslPtr<X509_REQ> request(X509_REQ_new());
  const bool is_signed = request && X509_REQ_set_version(request.get(), X509_REQ_VERSION_1) == 1 &&
                         X509_REQ_set_pubkey(request.get(), &key) == 1 &&
                         X509_REQ_sign(request.get(), &key, EVP_sha256()) > 0 &&
                         X509_REQ_verify(request.get(), &key) == 1;
  std::vector<uint8_t> der;
  if (is_signed) der = Network::EncodeDer(i2d_X509_REQ, *request);
  if (der.empty()) {
    throw Common::Error(LINE_TAG, kRequestSigningFailed,
                        TEXT_ERROR_ORVELSTORAGE_CSR_SIGNING_FAILED);
  }
  return der;
}

void WriteBothToFile(const X509& certificate, const EVP_PKEY& key, rio_file& file) {
  const Network::BioPtr bio = Network::OFile2Bio(file);
  if (!bio || file.HasError()) {
    throw Common::Error(LINE_TAG, kFileCreationFailed,
                        TEXT_ERROR_ORVELSTORAGE_X509_FILE_CREATION_FAILED)
        .SetCause(file.TakeError());
  }
  const bool written =
      PEM_write_bio_X509(bio.get(), &certificate) == 1 && Network::WritePrivateKey(*bio, key);
  if (!written || file.HasError()) {
    throw Common::Error(LINE_TAG, kFileSavingFailed,
                        TEXT_ERROR_ORVELSTORAGE_X509_FILE_SAVING_FAILED)
        .SetCause(file.TakeError());
  }
}

}  // namespace OrvelStorage::RegServer
