#pragma once

namespace Tool {

// Whether this machine lets the tool start as many threads, and use as much memory, as a run needs
// at least. The storage libraries would end the program in the middle of a run, and libcurl would
// blame the name servers.
enum class OwnLimit { None, Threads, Memory };
OwnLimit FindTightLimit();

}  // namespace Tool
