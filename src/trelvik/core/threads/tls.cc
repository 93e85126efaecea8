#include "trelvik/core/threads/tls.h"

#include <pthread.h>

#include "trelvik/core/debug/assertion.h"

namespace Common::Tls {

Key AllocPtr(void (*destructor)(void*)) {
  pthread_key_t key{};
  return pthread_key_create(&key, destructor) == 0 ? key : OUT_OF_INDEXES;
}

bool FreePtr(Key key) {
  SAFE_ASSERT(key != Common::Tls::OUT_OF_INDEXES);
  return pthread_key_delete(key) == 0;
}

void* GetPtr(Key key) { return pthread_getspecific(key); }

bool SetPtr(Key key, void* value) { return pthread_setspecific(key, value) == 0; }

}  // namespace Common::Tls
