// The text commands that inspect and change channels (docs/logging-control.md).
#pragma once

#include <string>

namespace Logging {

// Runs one command and returns its reply. Every failure is a reply too.
std::string HandleCommand(const std::string& text);

// Runs the commands, separated by ';', in an environment variable. Their replies are dropped.
void ProcessEnvironment(const char* variable);

}  // namespace Logging
