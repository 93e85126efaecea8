#pragma once

#include <cstdint>
#include <vector>

#include "trelvik/network/certificates/openssl.h"

class rio_file;

// The client's side of having a key certified.
namespace OrvelStorage::RegServer {

// With the public exponent 65537. Throws kKeyGenerationFailed.
Network::KeyPtr GenerateRSAKeyPair(int bits);

// A certificate request in DER: no subject, no extensions, signed with SHA-256. Throws
// kRequestSigningFailed.
std::vector<uint8_t> CreateCertificateSigningRequest(EVP_PKEY& key);

// Writes the certificate, then the unencrypted key, as PEM. Throws kFileCreationFailed for a file
// that is already in error, and kFileSavingFailed; the file's error moves into the cause.
void WriteBothToFile(const X509& certificate, const EVP_PKEY& key, rio_file& file);

}  // namespace OrvelStorage::RegServer
