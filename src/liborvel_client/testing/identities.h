#pragma once

#include <openssl/pem.h>
#include <openssl/x509.h>

#include <string>

#include "libkiv_io/certificates.h"
#include "liborvel_client/auth.h"
#include "liborvel_client/client.h"

// A self-signed certificate and its key. A field that is empty is left out of the subject.
struct test_identity {
  explicit test_identity(const std::string& common_name, const std::string& pseudonym = "@100",
                         long valid_from_s = 0, long valid_until_s = 3600) {
    add_field(NID_commonName, common_name);
    add_field(NID_pseudonym, pseudonym);
    X509_gmtime_adj(X509_getm_notBefore(certificate.get()), valid_from_s);
    X509_gmtime_adj(X509_getm_notAfter(certificate.get()), valid_until_s);
    X509_set_pubkey(certificate.get(), key.get());
    X509_sign(certificate.get(), key.get(), EVP_sha256());
  }

  void add_field(int nid, const std::string& text) const {
    if (text.empty()) return;
    X509_NAME_add_entry_by_NID(X509_get_subject_name(certificate.get()), nid, MBSTRING_UTF8,
                               reinterpret_cast<const unsigned char*>(text.c_str()), -1, -1, 0);
  }

  std::string pem() const {
    const std::unique_ptr<BIO, decltype(&BIO_free)> memory(BIO_new(BIO_s_mem()), BIO_free);
    PEM_write_bio_X509(memory.get(), certificate.get());
    PEM_write_bio_PrivateKey(memory.get(), key.get(), nullptr, nullptr, 0, nullptr, nullptr);
    char* text = nullptr;
    const long size = BIO_get_mem_data(memory.get(), &text);
    return std::string(text, size);
  }

  kiv_ssl_cert_ptr certificate{X509_new()};
  kiv_ssl_key_ptr key{EVP_PKEY_Q_keygen(nullptr, nullptr, "EC", "P-256")};
};

// A client that never connects, for a test that runs as a coroutine. It lacks only its credential.
class test_client {
 public:
  test_client() {
    orvel_client_set_host(client_, "vuz");
    orvel_client_set_ident(client_, "test", 1, 2, 3);
  }
  test_client(const test_client&) = delete;
  ~test_client() { orvel_client_put(client_); }

  int load(const test_identity& identity) {
    return orvel_client_load_auth_from_pem_str(client_, identity.pem());
  }

  operator orvel_client*() const { return client_; }
  orvel_client* operator->() const { return client_; }

 private:
  orvel_client* client_ = orvel_client_alloc();
};
