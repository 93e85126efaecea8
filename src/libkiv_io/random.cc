#include "libkiv_io/random.h"

#include "libkiv_io/bug.h"
#include "platform/random_bytes.h"

kiv_sys_result kiv_get_urandom(void* buffer, std::size_t size) {
  for (std::size_t filled = 0; filled < size;) {
    const ssize_t count = Platform::ReadRandomBytes(static_cast<char*>(buffer) + filled,
                                                    size - filled, /*strong=*/false);
    if (count < 0 && errno != EINTR) return kiv_sys_result::failure(errno);
    if (count > 0) filled += count;
  }
  return KIV_OK;
}

void kiv_srandomdev(kiv_rng& generator) {
  const kiv_sys_result result = kiv_get_urandom(&generator.state, sizeof generator.state);
  if (result.failed()) kiv_fatal("no random bytes: %s", result.text());
}

// SplitMix64, which mixes well enough to start from any seed, 0 and neighbouring ones included.
std::uint64_t kiv_random(kiv_rng& generator) {
  std::uint64_t mixed = generator.state += 0x9E3779B97F4A7C15;
  mixed = (mixed ^ (mixed >> 30)) * 0xBF58476D1CE4E5B9;
  mixed = (mixed ^ (mixed >> 27)) * 0x94D049BB133111EB;
  return mixed ^ (mixed >> 31);
}

std::uint64_t kiv_rand_range(kiv_rng& generator, std::uint64_t low, std::uint64_t high) {
  KIV_ASSERT(low <= high);
  const std::uint64_t choices = high - low + 1;
  if (choices == 0) return kiv_random(generator);
  // The lowest draws would make some remainders more likely than the others.
  const std::uint64_t first_fair = -choices % choices;
  std::uint64_t draw = kiv_random(generator);
  while (draw < first_fair) draw = kiv_random(generator);
  return low + draw % choices;
}
