#pragma once

#include "trelvik/core/non_copyable.h"

struct kiv_process;

// The life of the runtime on which the storage libraries run. For the main thread; a call out of
// order is a fatal report. Most callers want Vornik::Runtime.

void Vornik_InitializeKivEnvironment();
void Vornik_StartKivEventloop();
// Terminates the event loop and waits for it, if it was started.
int Vornik_StopKivEventloop();
void Vornik_DeinitializeKivEnvironment();

namespace Vornik {

// The process "default", in which all storage calls of the program run.
kiv_process& DefaultProcess();

// The runtime runs, and its log reaches channel "kiv", while this object lives. Every storage
// object must end before it.
class Runtime : Common::NonCopyable {
 public:
  Runtime();
  ~Runtime();
};

}  // namespace Vornik
