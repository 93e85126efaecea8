#pragma once

#include <chrono>

#include "trelvik/bridge/client.h"

namespace Tool {

// Both count from the creation of the test file.
struct SpeedTestLimits {
  std::chrono::seconds EndOfWriting{60};
  std::chrono::seconds EndOfReading{120};
};

// How long the storage checks wait and work. Only tests shorten them.
struct TimeLimits {
  // Those of a backup.
  OrvelStorage::Settings Storage{.AttemptTimeout = 300'000,
                                 .Retries = 10,
                                 .RetryPause = 10'000,
                                 .MetadataTimeoutCap = 1'800'000};
  SpeedTestLimits SpeedTest;
};

}  // namespace Tool
