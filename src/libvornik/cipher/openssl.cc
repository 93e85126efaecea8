#include "libvornik/cipher/openssl.h"

#include <openssl/err.h>

#include "libkiv_io/bug.h"
#include "libkiv_io/format.h"
#include "libkiv_io/log.h"

cipher_context new_cipher_context() {
  cipher_context context(EVP_CIPHER_CTX_new(), EVP_CIPHER_CTX_free);
  KIV_ASSERT(context != nullptr);
  return context;
}

int cipher_failure(int code, uint32_t ar_id, const char* format, ...) {
  const std::string text = KIV_FORMAT_ARGUMENTS(format);
  kiv_log(KIV_LOG_ERROR, "ar#%u: %s", ar_id, text.c_str());
  ERR_clear_error();
  return code;
}
