// Random bytes for secrets and ids, and seeded numbers for everything that must repeat.
#pragma once

#include <cstddef>
#include <cstdint>

#include "libkiv_io/error.h"
#include "platform/export.h"

// Fills the buffer from the kernel's generator.
TRELVIK_EXPORT kiv_sys_result kiv_get_urandom(void* buffer, std::size_t size);

// A generator whose numbers depend on its seed alone, on every host. Not for secrets.
struct kiv_rng {
  std::uint64_t state = 0;
};

inline void kiv_srandom(kiv_rng& generator, std::uint64_t seed) { generator.state = seed; }
// Seeds it from the kernel's generator.
TRELVIK_EXPORT void kiv_srandomdev(kiv_rng& generator);
TRELVIK_EXPORT std::uint64_t kiv_random(kiv_rng& generator);
// A uniform draw that includes both ends.
TRELVIK_EXPORT std::uint64_t kiv_rand_range(kiv_rng& generator, std::uint64_t low,
                                            std::uint64_t high);
