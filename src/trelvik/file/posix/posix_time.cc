#include "trelvik/file/posix/posix_time.h"

#include <algorithm>
#include <limits>

namespace {

constexpr int64_t kMillisecondsPerSecond = 1000;
constexpr int64_t kNanosecondsPerMillisecond = 1'000'000;
// Some file systems store any number of seconds.
constexpr int64_t kMaxSeconds = std::numeric_limits<int64_t>::max() / kMillisecondsPerSecond - 1;

// The fraction is never negative: -1500 ms is half a second after second -2.
timespec ToTimespec(int64_t milliseconds) {
  const int64_t rest = milliseconds % kMillisecondsPerSecond;
  const int64_t borrowed = rest < 0 ? 1 : 0;
  return {.tv_sec = milliseconds / kMillisecondsPerSecond - borrowed,
          .tv_nsec = (rest + borrowed * kMillisecondsPerSecond) * kNanosecondsPerMillisecond};
}

}  // namespace

int64_t ToMilliseconds(timespec time) {
  return std::clamp<int64_t>(time.tv_sec, -kMaxSeconds, kMaxSeconds) * kMillisecondsPerSecond +
         time.tv_nsec / kNanosecondsPerMillisecond;
}

std::array<timespec, 2> ToHostTimes(const file_times& times) {
  return {ToTimespec(times.Access), ToTimespec(times.Modification)};
}
