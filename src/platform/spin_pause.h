#pragma once

namespace Platform {

// Tells the processor that this loop only waits for another core.
inline void SpinPause() {
#if defined(__x86_64__)
  __builtin_ia32_pause();
#elif defined(__aarch64__)
  asm volatile("yield");
#endif
}

}  // namespace Platform
