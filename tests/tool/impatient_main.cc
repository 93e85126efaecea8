// The program with the time limits of the variable TIME_LIMITS, so that no test waits for an hour.
// They are in seconds: the patience, the deadline of a call, the ends of writing and of reading.
// The first two hold for HTTP too, where attempts may begin for one and a half deadlines, or half
// of one if there is no connection.

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <sstream>

#include "trelvik/network/http/request_limits.h"
#include "trelvik/tool/run.h"

int main(int argc, char** argv) {
  const char* variable = std::getenv("TIME_LIMITS");
  std::istringstream numbers(variable != nullptr ? variable : "");
  uint32_t patience = 0;
  uint32_t deadline = 0;
  uint32_t writing = 0;
  uint32_t reading = 0;
  if (!(numbers >> patience >> deadline >> writing >> reading)) {
    std::fputs("TIME_LIMITS must hold four numbers\n", stderr);
    return EXIT_FAILURE;
  }
  const Tool::TimeLimits limits{
      .Storage = {.AttemptTimeout = deadline * 1000,
                  .MetadataTimeoutCap = deadline * 1000,
                  .Patience = patience * 1000},
      .SpeedTest = {std::chrono::seconds(writing), std::chrono::seconds(reading)}};
  Http::request_limits = {.Connecting = std::chrono::seconds(std::min(deadline, 20u)),
                          .Total = std::chrono::seconds(deadline),
                          .Patience = std::chrono::seconds(patience),
                          .Attempts = std::chrono::seconds(deadline * 3 / 2),
                          .AttemptsToConnect = std::chrono::seconds(deadline / 2)};
  return static_cast<int>(Tool::Main(argc, argv, limits));
}
