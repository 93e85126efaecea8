#pragma once

#include "trelvik/tool/failure_report.h"
#include "trelvik/tool/time_limits.h"

namespace Tool {

// The life of the program, from the command line to the exit status.
ExitStatus Main(int argc, char** argv, const TimeLimits& limits);

}  // namespace Tool
