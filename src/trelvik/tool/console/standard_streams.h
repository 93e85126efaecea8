#pragma once

namespace Tool {

// Opens /dev/null for each standard stream that the program was started without. The next file or
// socket would take its place otherwise, and be asked for the password or written over.
void ReserveStandardStreams();

}  // namespace Tool
