#include "trelvik/logging/log_scope/text_queue.h"

#include <algorithm>
#include <utility>

namespace Logging {

void TextQueue::Open() {
  const std::lock_guard lock(mutex_);
  open_ = true;
}

void TextQueue::Close() {
  const std::lock_guard lock(mutex_);
  open_ = false;
  batch_ = {};
  progress_.notify_all();
}

size_t TextQueue::Append(std::string_view event) {
  const std::lock_guard lock(mutex_);
  if (!open_) return 0;
  if (batch_.Append(event)) ++reallocations_;
  largest_size_ = std::max(largest_size_, batch_.Size());
  return batch_.Size();
}

void TextQueue::WaitForRoom() {
  std::unique_lock lock(mutex_);
  progress_.wait(lock, [&] { return batch_.Size() < kUrgentSize; });
}

Batch TextQueue::Take() {
  const std::lock_guard lock(mutex_);
  progress_.notify_all();
  return batch_.Empty() ? Batch() : std::exchange(batch_, {});
}

void TextQueue::Recycle(Batch batch) {
  batch.Clear();
  const std::lock_guard lock(mutex_);
  if (batch_.Empty() && batch.Capacity() < kUrgentSize) std::swap(batch_, batch);
}

TextQueue::Ticket TextQueue::RequestFlush() {
  const std::lock_guard lock(mutex_);
  return ++requested_;
}

void TextQueue::WaitForFlush(Ticket ticket) {
  std::unique_lock lock(mutex_);
  progress_.wait(lock, [&] { return completed_ >= ticket || !open_; });
}

std::optional<TextQueue::Ticket> TextQueue::PendingFlush() const {
  const std::lock_guard lock(mutex_);
  if (completed_ == requested_) return std::nullopt;
  return requested_;
}

void TextQueue::CompleteFlush(Ticket ticket) {
  const std::lock_guard lock(mutex_);
  completed_ = ticket;
  progress_.notify_all();
}

TextQueue::Statistics TextQueue::GetStatistics() const {
  const std::lock_guard lock(mutex_);
  return {batch_.Size(), largest_size_, reallocations_};
}

}  // namespace Logging
