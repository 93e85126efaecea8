#pragma once

namespace Tool {

// Opens as many descriptors as a run takes. If there are too few, lets the process have as many as
// its user may; not otherwise, since programs that it starts inherit that and may not bear it. 0,
// or the errno if it cannot: then each step of a run would fail in its own way, and blame others.
int SecureDescriptors();

}  // namespace Tool
