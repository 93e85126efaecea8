// The program with the time limits of the variable TIME_LIMITS, so that no test waits for an hour.
// They are in seconds: the patience, the deadline of a call, the ends of writing and of reading.

#include <cstdio>
#include <cstdlib>
#include <sstream>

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
  return static_cast<int>(Tool::Main(argc, argv, limits));
}
