#include "trelvik/tool/failure_report.h"

#include <unistd.h>

#include <algorithm>
#include <iostream>
#include <sstream>
#include <string>
#include <system_error>
#include <vector>

#include "trelvik/config/registry/reg_errors.h"
#include "trelvik/core/command_line/parser.h"
#include "trelvik/core/error_message.h"
#include "trelvik/core/text/control_characters.h"
#include "trelvik/core/text/format_string.h"
#include "trelvik/core/text/utf8.h"
#include "trelvik/core/texts.h"
#include "trelvik/network/errors.h"
#include "trelvik/network/http/errors.h"
#include "trelvik/network/rest/errors.h"
#include "trelvik/network/rest/service_addresses.h"
#include "trelvik/network/sockets/host_text.h"
#include "trelvik/tool/console/messages.h"
#include "trelvik/tool/errors.h"
#include "trelvik/tool/reminders.h"

namespace Tool {
namespace {

using Core::FormatString;

struct Verdict {
  ExitStatus status;
  std::string hint = "";
};

Verdict JudgeHostListFailure(const Common::Error& cause) {
  if (cause.Code() == Sorn::kUnauthorized) {
    return {ExitStatus::Unreachable,
            "The provided credentials are invalid. Please check input values"};
  }
  if (cause.Code() == Sorn::kServiceFailure) {
    return {ExitStatus::Unreachable, "Can't connect to the host"};
  }
  return {cause ? ExitStatus::Failure : ExitStatus::Unreachable};
}

// libcurl's result, whatever its module.
Common::ErrorCode TransferResult(const Common::Error& error) {
  return {Http::kCurlErrorModule, GetErrorCode(error.Cause().Code())};
}

// Empty for a failure that no firewall or name server explains.
std::string TransferHint(const Common::Error& error, const Network::HttpProxySettings& proxy) {
  const std::string host = Network::HostOfUrl(error.Head()->GetAString("host").value_or(""));
  const uint64_t port = error.Head()->GetNumber("port");
  const Common::ErrorCode cause = TransferResult(error);
  if (cause == Http::kCurlCannotResolveProxy) {
    return FormatString(
        "Can't connect to proxy server {0}:{1}. Please check that proxy server is not blocked by "
        "firewall and name of proxy server is resolved",
        proxy.Host, proxy.Port);
  }
  if (cause == Http::kCurlCannotResolveHost) {
    return FormatString("Can't resolve host {0}. Please check DNS settings", host);
  }
  if (cause != Http::kCurlCannotConnect || error.Head()->GetNumber("ownFailure") != 0) return {};
  if (proxy.Host.empty() || Network::IsThisMachine(host)) {
    return FormatString("Can't connect to {0}:{1}. Please unblock {0}:{1} in firewall", host, port);
  }
  return FormatString(
      "Can't connect to {0}:{1} using proxy {2}:{3}. Please unblock {0}:{1} and {2}:{3} in "
      "firewall",
      host, port, proxy.Host, proxy.Port);
}

Verdict Judge(const Common::Error& error, const Network::HttpProxySettings& proxy) {
  if (error.Code() == kStorageServersFailed) return Judge(error.Cause(), proxy);
  if (error.Code() == kCannotGetHostList) return JudgeHostListFailure(error.Cause());
  if (error.Code() == kServersUnreachable) {
    return {ExitStatus::Unreachable,
            "Can't connect to some servers, see above error messages for details."};
  }
  if (error.Code() == kNoCertificate) {
    return {ExitStatus::NoCertificate,
            "No speetest done because agent is not installed and 2FA is enabled. Please install "
            "agent on this machine or provide path to certificate with -c argument"};
  }
  if (error.Code() == Http::kTransferFailed) {
    const std::string hint = TransferHint(error, proxy);
    const bool is_unreachable = !hint.empty() || TransferResult(error) == Http::kCurlCannotConnect;
    if (is_unreachable || !error.Cause()) return {ExitStatus::Unreachable, hint};
  }
  return {ExitStatus::Failure};
}

void PointToKnowledgeBase() {
  PrintTroubleShoot(FormatString(
      "To get more information about connection verification tool and it errors please visit {0}",
      Sorn::kKnowledgeBaseArticle));
}

std::string ShownText(const Common::ErrorData& record) {
  std::string text =
      Common::ReplaceControlCharacters(Common::ConvertToUtf8(record.GetText()), "\n");
  // A storage request has a path too, but that is no file of this machine.
  const auto path = record.GetAString("path");
  const bool names_file = path && !record.GetAString("operation");
  return names_file ? std::string(*path) + ": " + text : text;
}

// Whether the causes with this code tell nothing that the error above them has not said plainly.
bool IsTechnicalDetail(Common::ErrorCode code) {
  return code == Network::kSslError || code == Common::kRegSubkeyNotFound;
}

// The lines of `text` that `summary` does not have.
std::string LinesMissingIn(const std::string& summary, const std::string& text) {
  std::string missing;
  std::istringstream lines(text);
  for (std::string line; std::getline(lines, line);) {
    if (('\n' + summary + '\n').find('\n' + line + '\n') != std::string::npos) continue;
    missing += (missing.empty() ? "" : "\n") + line;
  }
  return missing;
}

}  // namespace

std::string SumUp(const Common::Error& error) {
  std::vector<std::string> lines;
  bool is_explained = false;
  for (auto* record = error.Head(); record != nullptr; record = record->Cause()) {
    // Where a transfer's error explains itself, libcurl's own words add nothing.
    if (is_explained && GetModuleCode(record->Code()) == Http::kCurlErrorModule) continue;
    if (record != error.Head() && IsTechnicalDetail(record->Code())) continue;
    const std::string shown = ShownText(*record);
    is_explained = shown.find('\n') != std::string::npos;
    std::istringstream text(shown);
    for (std::string line; std::getline(text, line);) {
      if (std::find(lines.begin(), lines.end(), line) == lines.end()) lines.push_back(line);
    }
  }
  std::string summary;
  for (const std::string& line : lines) summary += (summary.empty() ? "" : "\n") + line;
  return summary;
}

ExitStatus ReportParseFailure(const Common::Error& error) {
  std::cout << Common::ConvertToUtf8(Common::FormatErrorMessage(error)) << std::endl;
  if (error.Code() != Common::kCommandLineDoesNotParse) return ExitStatus::Failure;
  for (const std::string& line :
       Frame("Fail to parse command line. Please check command line parameters")) {
    std::cout << line << std::endl;
  }
  PrintHelp();
  std::cout << SumUp(error) << std::endl;
  return ExitStatus::BadCommandLine;
}

ExitStatus ReportLackOfDescriptors(int error) {
  // The texts are in a file, and need one.
  close(STDIN_FILENO);
  const Common::String text =
      FormatString(TEXT_TOOL_NO_DESCRIPTORS, std::generic_category().message(error));
  std::cout << Common::ConvertToUtf8(text) << std::endl;
  return ExitStatus::Failure;
}

ExitStatus ReportTightLimit(OwnLimit limit) {
  const Common::String text =
      FormatString(limit == OwnLimit::Threads ? TEXT_TOOL_NO_THREADS : TEXT_TOOL_NO_MEMORY);
  std::cout << Common::ConvertToUtf8(text) << std::endl;
  return ExitStatus::Failure;
}

ExitStatus ReportRunFailure(const Common::Error& error, const Options& options,
                            const Common::String& reminder) {
  Logging::LogError(Logging::kError, error);
  PointToKnowledgeBase();
  const Verdict verdict = Judge(error, options.Proxy);
  PrintTroubleShoot(verdict.hint);
  const std::string summary = SumUp(error);
  Remind(options,
         Common::ConvertFromUtf8(LinesMissingIn(summary, Common::ConvertToUtf8(reminder))));
  Log(LOG_TAG, Logging::kError, "%s", summary.c_str());
  return verdict.status;
}

ExitStatus ReportLackOfMemory() {
  PointToKnowledgeBase();
  const Common::String text = FormatString(TEXT_TOOL_MEMORY_RAN_OUT);
  Log(LOG_TAG, Logging::kError, "%s", Common::ConvertToUtf8(text).c_str());
  return ExitStatus::Failure;
}

ExitStatus ReportUnexpectedFailure(std::string_view what) {
  const Common::String text =
      FormatString(TEXT_TOOL_UNEXPECTED_FAILURE, Common::ConvertFromUtf8(what));
  Log(LOG_TAG, Logging::kError, "%s", Common::ConvertToUtf8(text).c_str());
  PointToKnowledgeBase();
  return ExitStatus::Failure;
}

}  // namespace Tool
