#include "tests/object_store/object_store.h"

#include <dlfcn.h>

#include <stdexcept>

namespace TestSupport {
namespace {

// The dynamic linker matches a later request for the bare name with what is loaded already.
void* LoadLibrary(const std::string& kind) {
  const std::string path = STAND_IN_FOLDER "/" + kind + "/libmurel_client.so";
  void* library = dlopen(path.c_str(), RTLD_NOW);
  if (library == nullptr) throw std::runtime_error(dlerror());
  return library;
}

}  // namespace

ObjectStore& ObjectStore::Load() {
  return *reinterpret_cast<ObjectStore* (*)()>(dlsym(LoadLibrary("whole"), "StandIn_Control"))();
}

void ObjectStore::LoadIncomplete() { LoadLibrary("incomplete"); }

}  // namespace TestSupport
