#pragma once

#include <condition_variable>
#include <cstddef>
#include <cstdint>
#include <mutex>
#include <optional>
#include <string_view>

#include "trelvik/logging/log_scope/batch.h"

namespace Logging {

// What the logging threads hand to the thread that writes: text, and requests to flush it. A
// request is answered by its ticket, so its waiter does not depend on the queue ever running empty.
// Any thread may use it.
class TextQueue {
 public:
  using Ticket = uint64_t;

  struct Statistics {
    size_t Size = 0;
    size_t LargestSize = 0;
    uint32_t Reallocations = 0;
  };

  // From this size on, text should not wait for the writing thread's next round, and whoever
  // logs should wait for room.
  static constexpr size_t kUrgentSize = 8 << 20;

  // A queue starts closed. Closed, it drops all text and lets nobody wait.
  void Open();
  void Close();

  // Answers how many bytes are queued now.
  size_t Append(std::string_view event);
  void WaitForRoom();
  // Everything that is queued.
  Batch Take();
  // Gives a batch's memory back for the next one, unless it is too much to keep.
  void Recycle(Batch batch);

  Ticket RequestFlush();
  void WaitForFlush(Ticket ticket);
  // The latest request, if it is still to be answered. It covers the text that is queued by now.
  std::optional<Ticket> PendingFlush() const;
  // Answers that request and all before it.
  void CompleteFlush(Ticket ticket);

  Statistics GetStatistics() const;

 private:
  mutable std::mutex mutex_;
  std::condition_variable progress_;
  bool open_ = false;
  Batch batch_;
  size_t largest_size_ = 0;
  uint32_t reallocations_ = 0;
  Ticket requested_ = 0;
  Ticket completed_ = 0;
};

}  // namespace Logging
