#pragma once

#include <string>
#include <string_view>

namespace TestSupport {

struct CommandResult {
  int status;          // the exit status, or 128 plus the number of the signal
  std::string output;  // standard output
};

// Runs a shell command to its end.
CommandResult RunCommand(const std::string& command);

// `word` as one word of a shell command.
std::string ShellQuote(std::string_view word);

// The path of a program of this build; name it under RUNS in trelvik_tests.
std::string ProgramPath(std::string_view name);

}  // namespace TestSupport
