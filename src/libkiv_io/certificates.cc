#include "libkiv_io/certificates.h"

#include <openssl/err.h>
#include <openssl/pem.h>

#include <climits>

#include "libkiv_io/error.h"
#include "libkiv_io/process.h"

namespace {

using Bio = std::unique_ptr<BIO, decltype(&BIO_free)>;

// Without it OpenSSL would ask the terminal for the password of an encrypted block.
int no_password(char*, int, int, void*) { return -1; }

// Hands out what OpenSSL has made, or else tells why there is nothing.
template <class Object>
int deliver(Object* made, std::unique_ptr<Object, kiv_ssl_deleter>& result) {
  const unsigned long first_error = ERR_peek_error();
  ERR_clear_error();
  if (made) {
    result.reset(made);
    return 0;
  }
  if (ERR_SYSTEM_ERROR(first_error)) return -kiv_errno_to_err(ERR_GET_REASON(first_error));
  return -KIV_ERR_INVALID_PARAMS;
}

Bio open_text(std::string_view text) {
  if (text.size() > INT_MAX) return {nullptr, BIO_free};
  return {BIO_new_mem_buf(text.data(), static_cast<int>(text.size())), BIO_free};
}

Bio open_file(const std::string& path) { return {BIO_new_file(path.c_str(), "re"), BIO_free}; }

X509* read_certificate(const Bio& source) {
  return source ? PEM_read_bio_X509(source.get(), nullptr, no_password, nullptr) : nullptr;
}

EVP_PKEY* read_key(const Bio& source) {
  return source ? PEM_read_bio_PrivateKey(source.get(), nullptr, no_password, nullptr) : nullptr;
}

X509_STORE* read_trusted(const std::string& ca_file) {
  kiv_ssl_trust_ptr store(X509_STORE_new());
  if (!store) return nullptr;
  const int loaded = ca_file.empty() ? X509_STORE_set_default_paths(store.get())
                                     : X509_STORE_load_file(store.get(), ca_file.c_str());
  return loaded == 1 ? store.release() : nullptr;
}

}  // namespace

void kiv_ssl_deleter::operator()(X509* certificate) const { X509_free(certificate); }
void kiv_ssl_deleter::operator()(EVP_PKEY* key) const { EVP_PKEY_free(key); }
void kiv_ssl_deleter::operator()(X509_STORE* store) const { X509_STORE_free(store); }

int kiv_ssl_cert_from_der(const void* der, std::size_t size, kiv_ssl_cert_ptr& certificate) {
  const auto* bytes = static_cast<const unsigned char*>(der);
  return deliver(d2i_X509(nullptr, &bytes, static_cast<long>(size)), certificate);
}

int kiv_ssl_cert_from_pem(std::string_view pem, kiv_ssl_cert_ptr& certificate) {
  return deliver(read_certificate(open_text(pem)), certificate);
}

int kiv_ssl_key_from_pem(std::string_view pem, kiv_ssl_key_ptr& key) {
  return deliver(read_key(open_text(pem)), key);
}

int kiv_ssl_cert_from_pem_file(const std::string& path, kiv_ssl_cert_ptr& certificate) {
  return kiv_co_filejob([&] { return deliver(read_certificate(open_file(path)), certificate); });
}

int kiv_ssl_key_from_pem_file(const std::string& path, kiv_ssl_key_ptr& key) {
  return kiv_co_filejob([&] { return deliver(read_key(open_file(path)), key); });
}

int kiv_ssl_load_trusted(const std::string& ca_file, kiv_ssl_trust_ptr& trusted) {
  return kiv_co_filejob([&] { return deliver(read_trusted(ca_file), trusted); });
}
