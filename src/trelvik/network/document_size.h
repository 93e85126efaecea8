#pragma once

#include <cstddef>

namespace Network {

// The longest answer that is read as JSON or XML, far above any of the service. A document's tree
// can take a hundred times the memory of its text.
inline constexpr size_t kMaxDocumentSize = 4 << 20;

}  // namespace Network
