#pragma once

#include "trelvik/core/text/string.h"

// Each reads one line from standard input, which need not be a terminal; at its end the answer is
// empty. A terminal does not echo meanwhile, also after Ctrl-Z and `fg`, and gets its echo back
// even when a signal ends the program. With `quiet` no prompt is written. The caller wipes the
// answer.
namespace Tool {

Common::String AskPasswordConsole(Common::StringView user, bool quiet = false);
Common::String Ask2FaCodeConsole(bool quiet = false);

}  // namespace Tool
