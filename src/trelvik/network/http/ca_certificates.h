#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "trelvik/core/error.h"

struct ssl_ctx_st;

namespace Core {
using SizedBuffer = std::vector<uint8_t>;
}  // namespace Core

namespace Http {

// Certificates of trusted authorities, each in DER.
using CaCertificates = std::vector<Core::SizedBuffer>;

// The authorities that the operating system trusts, without those that are malformed. Throws
// kTrustFailure.
CaCertificates EnumSystemCACertificates();

// The certificates of a PEM file; its other blocks are skipped. Throws kTrustFailure when the file
// cannot be read or is damaged.
CaCertificates ReadCaFile(const std::string& path);

// Makes a TLS context trust the certificates. What is none is passed over: one that went bad must
// not cut the machine off from all servers.
[[nodiscard]] Common::Error PopulateX509Store(ssl_ctx_st* context,
                                              const CaCertificates& certificates);

}  // namespace Http
