// Recycled memory for bulk data. A queue that is filled and emptied by the megabyte would otherwise
// have the allocator give its pages back and fault them in again, which costs more than the copy.
#pragma once

#include <cstddef>
#include <memory>

namespace kiv {

inline constexpr std::size_t kBlockSize = 64 * 1024;

// `kBlockSize` bytes of any content, which go back to the pool with their last owner. Any thread.
std::shared_ptr<std::byte[]> take_block();

}  // namespace kiv
