#pragma once

namespace Tool {

// Lets the process have as many descriptors as its user may, and opens as many as a run takes. 0,
// or the errno if it cannot: then each step of a run would fail in its own way, and blame others.
int SecureDescriptors();

}  // namespace Tool
