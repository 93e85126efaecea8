#pragma once

#include <chrono>
#include <cstdint>
#include <functional>
#include <string>

#include "trelvik/file/dir.h"
#include "trelvik/tool/time_limits.h"

namespace Tool {

inline constexpr Common::StringView kSpeedTestDir = u"1";

using SpeedTestClock = std::function<std::chrono::steady_clock::time_point()>;

// Reports the account's space. Then, in kSpeedTestDir, writes a file of up to half the free space
// or 4 GiB for at most a minute, reads it back until two minutes are over, and reports both
// speeds; with less than 2 GiB free it says that it does not, and it warns if no time was left to
// read. The file is deleted however the test ends, and any failure but that of deleting is thrown.
void TestCloudSpeed(rio_dir& root, const SpeedTestLimits& limits,
                    const SpeedTestClock& now = std::chrono::steady_clock::now);

// "1023", "1.5 kB", "128 MB": in powers of 1024.
std::string FileSizeToString(int64_t bytes);

}  // namespace Tool
