#include "trelvik/logging/log_scope/batch.h"

#include <algorithm>
#include <bit>

#include "trelvik/core/debug/assertion.h"

namespace Logging {
namespace {

constexpr size_t kFirstCapacity = 64 << 10;

}  // namespace

bool Batch::Append(std::string_view event) {
  const size_t total = text_.size() + event.size();
  const bool outgrown = total > text_.capacity();
  const bool moved = outgrown && !text_.empty();
  if (outgrown) text_.reserve(std::max(kFirstCapacity, std::bit_ceil(total)));
  lengths_.push_back(event.size());
  text_.insert(text_.end(), event.begin(), event.end());
  return moved;
}

std::string_view Batch::GetNextChunk(size_t limit) {
  SAFE_ASSERT(limit > 0);
  const size_t start = taken_bytes_;
  while (!Empty() && taken_bytes_ - start < limit) taken_bytes_ += lengths_[taken_events_++];
  return {text_.data() + start, taken_bytes_ - start};
}

void Batch::Clear() {
  text_.clear();
  lengths_.clear();
  taken_bytes_ = 0;
  taken_events_ = 0;
}

}  // namespace Logging
