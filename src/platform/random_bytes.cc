#include "platform/random_bytes.h"

#include <sys/random.h>

namespace Platform {

ssize_t ReadRandomBytes(void* buffer, size_t size, bool strong) {
  return getrandom(buffer, size, strong ? GRND_RANDOM : 0);
}

}  // namespace Platform
