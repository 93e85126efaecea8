#pragma once

#include <array>
#include <csignal>

namespace Tool {

// Those with which users and systems end a program.
inline constexpr std::array kEndingSignals = {SIGHUP, SIGINT, SIGQUIT, SIGTERM};

// From here on each of them that is not ignored removes what the process would leave behind, and
// still ends it at once.
void EndCleanlyOnSignals();

// That handler, for another one to end with.
void EndBySignal(int signal);

}  // namespace Tool
