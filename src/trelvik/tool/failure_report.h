#pragma once

#include <string>
#include <string_view>

#include "trelvik/core/error.h"
#include "trelvik/tool/options.h"
#include "trelvik/tool/own_limits.h"

namespace Tool {

// The tool's answer to scripts.
enum class ExitStatus {
  Success = 0,
  BadCommandLine = 1,
  Failure = 2,
  Unreachable = 4,  // a problem of network, service or login that the user can act on
  NoCertificate = 6,
};

// These write to standard output, since logging does not exist yet.
ExitStatus ReportParseFailure(const Common::Error& error);
ExitStatus ReportLackOfDescriptors(int error);
ExitStatus ReportTightLimit(OwnLimit limit);

// What an error and its causes say, each line once: without the codes and places that go with it in
// the log, and push it off a screen of 24 lines.
std::string SumUp(const Common::Error& error);

// Logs the error that ended the run, what the user can do about it, and below all that the
// reminders (reminders.h) and its summary.
ExitStatus ReportRunFailure(const Common::Error& error, const Options& options,
                            const Common::String& reminder);

ExitStatus ReportLackOfMemory();

// For an exception that nobody has foreseen.
ExitStatus ReportUnexpectedFailure(std::string_view what);

}  // namespace Tool
