#include "liborvel_client/identity/base64.h"

#include <openssl/evp.h>

secret_text base64_encode(std::string_view bytes) {
  secret_text terminated((bytes.size() + 2) / 3 * 4 + 1);
  const int size = EVP_EncodeBlock(reinterpret_cast<unsigned char*>(terminated.data()),
                                   reinterpret_cast<const unsigned char*>(bytes.data()),
                                   static_cast<int>(bytes.size()));
  return secret_text({terminated.view().substr(0, size)});
}
