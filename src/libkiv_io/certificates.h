// Certificates, private keys and sets of trusted certificates, as OpenSSL's own objects. The
// readers return 0 or a negated runtime error number (KIV_ERR_INVALID_PARAMS for data that does not
// parse), and never prompt: an encrypted key does not parse.
#pragma once

#include <cstddef>
#include <memory>
#include <string>
#include <string_view>

#include "platform/export.h"

struct x509_st;        // X509
struct evp_pkey_st;    // EVP_PKEY
struct x509_store_st;  // X509_STORE

struct TRELVIK_EXPORT kiv_ssl_deleter {
  void operator()(x509_st* certificate) const;
  void operator()(evp_pkey_st* key) const;
  void operator()(x509_store_st* store) const;
};
using kiv_ssl_cert_ptr = std::unique_ptr<x509_st, kiv_ssl_deleter>;
using kiv_ssl_key_ptr = std::unique_ptr<evp_pkey_st, kiv_ssl_deleter>;
using kiv_ssl_trust_ptr = std::unique_ptr<x509_store_st, kiv_ssl_deleter>;

TRELVIK_EXPORT int kiv_ssl_cert_from_der(const void* der, std::size_t size,
                                         kiv_ssl_cert_ptr& certificate);

// The first certificate, or the first key, of a PEM text that may hold both in any order.
TRELVIK_EXPORT int kiv_ssl_cert_from_pem(std::string_view pem, kiv_ssl_cert_ptr& certificate);
TRELVIK_EXPORT int kiv_ssl_key_from_pem(std::string_view pem, kiv_ssl_key_ptr& key);

// The same from a file, which a coroutine has read by a worker.
TRELVIK_EXPORT int kiv_ssl_cert_from_pem_file(const std::string& path,
                                              kiv_ssl_cert_ptr& certificate);
TRELVIK_EXPORT int kiv_ssl_key_from_pem_file(const std::string& path, kiv_ssl_key_ptr& key);

// The certificates of a PEM file or, for an empty path, those that the system trusts. A bundle
// takes tens of milliseconds (a coroutine has it read by a worker): load once for all sockets.
TRELVIK_EXPORT int kiv_ssl_load_trusted(const std::string& ca_file, kiv_ssl_trust_ptr& trusted);
