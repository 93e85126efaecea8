#include "trelvik/bridge/runtime/runtime.h"

#include <utility>

#include "libkiv_io/bug.h"
#include "libkiv_io/error.h"
#include "libkiv_io/process.h"
#include "trelvik/bridge/runtime/runtime_log.h"

namespace {

kiv_process* default_process = nullptr;
bool started = false;

}  // namespace

void Vornik_InitializeKivEnvironment() {
  KIV_ASSERT(default_process == nullptr);
  default_process = new kiv_process;
}

void Vornik_StartKivEventloop() {
  KIV_ASSERT(!started);
  const int result = kiv_process_start(Vornik::DefaultProcess(), "default");
  if (result < 0) kiv_fatal("cannot start the event loop: %s", kiv_strerror(result));
  started = true;
}

int Vornik_StopKivEventloop() {
  if (!std::exchange(started, false)) return 0;
  kiv_process_terminate(*default_process);
  return kiv_process_wait(*default_process);
}

void Vornik_DeinitializeKivEnvironment() {
  KIV_ASSERT(default_process != nullptr);
  delete std::exchange(default_process, nullptr);
}

namespace Vornik {

kiv_process& DefaultProcess() {
  KIV_ASSERT(default_process != nullptr);
  return *default_process;
}

Runtime::Runtime() {
  Vornik_InitializeKivEnvironment();
  try {
    Vornik_InitializeKivLogging();
  } catch (...) {
    Vornik_DeinitializeKivEnvironment();
    throw;
  }
  Vornik_StartKivEventloop();
}

Runtime::~Runtime() {
  Vornik_StopKivEventloop();
  Vornik_DeinitializeKivEnvironment();
  Vornik_DeinitializeKivLogging();
}

}  // namespace Vornik
