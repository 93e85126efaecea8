#pragma once

namespace Tool {

// Makes the run independent of what becomes of its standard streams. One that the program was
// started without is opened on /dev/null: the next file or socket would take its place otherwise.
// A reader that goes away, as `head` does, no longer ends the program with the test file in place.
void PrepareStandardStreams();

}  // namespace Tool
