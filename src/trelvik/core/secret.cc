#include "trelvik/core/secret.h"

namespace Common {

void WipeBytes(void* bytes, size_t size) noexcept {
  volatile auto* const target = static_cast<volatile unsigned char*>(bytes);
  for (size_t i = 0; i < size; ++i) target[i] = 0;
}

}  // namespace Common
