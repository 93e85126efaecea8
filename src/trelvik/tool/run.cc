#include "trelvik/tool/run.h"

#include <exception>
#include <new>

#include "platform/address_space.h"
#include "platform/freed_memory.h"
#include "trelvik/bridge/runtime/runtime.h"
#include "trelvik/config/resources/program_resources.h"
#include "trelvik/core/host/environment.h"
#include "trelvik/core/text/format_string.h"
#include "trelvik/core/text/utf8.h"
#include "trelvik/core/texts.h"
#include "trelvik/core/time/iso_time_format.h"
#include "trelvik/logging/log.h"
#include "trelvik/tool/console/ending_signals.h"
#include "trelvik/tool/console/standard_streams.h"
#include "trelvik/tool/console/tool_logging.h"
#include "trelvik/tool/descriptors.h"
#include "trelvik/tool/failure_report.h"
#include "trelvik/tool/options.h"
#include "trelvik/tool/own_limits.h"
#include "trelvik/tool/reminders.h"
#include "trelvik/tool/verification.h"

namespace Tool {
namespace {

void PrintBanner() {
  Log(LOG_TAG, Logging::kInformation, "Connection verification tool (%s)",
      "This build was compiled at " __DATE__ ", " __TIME__);
  Common::String now;
  Common::CreateISOTimeFormat(Common::TimeFormatType::DateAndTime, Common::ISOTimeFormat::WithZone,
                              /*milliseconds=*/true)
      ->Format(Common::DateTime::Now(), now);
  Log(LOG_TAG, Logging::kInformation, "Start time: %s", Common::ConvertToUtf8(now).c_str());
  Log(LOG_TAG, Logging::kInformation, " ");
}

void PrintPasswordWarning() {
  Log(LOG_TAG, Logging::kWarning, "Warning: do not specify a password in the command line.");
  Log(LOG_TAG, Logging::kWarning,
      "This is not a secure way to pass passwords to the connection verification tool. Password "
      "will be asked later.");
}

ExitStatus Run(Options& options, const TimeLimits& limits, Common::String& reminder) {
  PrintBanner();
  if (options.PasswordGiven) PrintPasswordWarning();
  WarnOfLostValues(options);
  const Vornik::Runtime runtime;
  if (options.User.empty()) {
    Log(LOG_TAG, Logging::kError, "User is not specified\r\n");
    PrintHelp();
    Remind(options, Core::FormatString(TEXT_TOOL_NO_LOGIN));
    return ExitStatus::BadCommandLine;
  }
  Verify(options, limits, reminder);
  return ExitStatus::Success;
}

// A failure is reported after the runtime has stopped, and while logging still works.
ExitStatus RunWithLogging(Options& options, const TimeLimits& limits) {
  const ToolLogging logging(options.Verbose);
  Common::String reminder;
  try {
    return Run(options, limits, reminder);
  } catch (const Common::Error& error) {
    return ReportRunFailure(error, options, reminder);
  } catch (const std::bad_alloc&) {
    return ReportLackOfMemory();
  } catch (const std::exception& exception) {
    return ReportUnexpectedFailure(exception.what());
  } catch (...) {
    return ReportUnexpectedFailure("unknown exception");
  }
}

}  // namespace

ExitStatus Main(int argc, char** argv, const TimeLimits& limits) {
  Platform::WipeFreedMemory();
  PrepareStandardStreams();
  EndCleanlyOnSignals();
  Options options;
  try {
    options = ParseOptions(argc, argv);
    HideSecrets(argc, argv);
  } catch (const Common::Error& error) {
    return ReportParseFailure(error);
  }
  if (options.Help) {
    PrintHelp();
    return ExitStatus::Success;
  }
  Platform::SpareAddressSpace();
  if (const int error = SecureDescriptors()) return ReportLackOfDescriptors(error);
  if (const OwnLimit limit = FindTightLimit(); limit != OwnLimit::None) {
    return ReportTightLimit(limit);
  }
  // While the user types the password, the program may be replaced, and then finds them no more.
  EnsureMessageFileLoaded();
  // The environment must not change once there are threads, and logging starts the first.
  if (options.V2Storage) Common::SetEnvVariable(u"ORVEL_FORCE_PROTO_V2", u"1");
  return RunWithLogging(options, limits);
}

}  // namespace Tool
