// Failing, and doing several things at once. On a plain thread they are done one after the other.
#pragma once

#include <cstddef>
#include <cstdint>
#include <functional>
#include <memory>
#include <span>
#include <string_view>

// Tells the user.
void Complain(std::string_view action, std::string_view subject, std::string_view cause);

// Ends the program at once with status 1. To the archive that is a crash: it stays at its last
// commit.
[[noreturn]] void Fail(std::string_view action, std::string_view subject, std::string_view cause);

// Hands on a result of the library, unless it is a failure.
int Check(int result, std::string_view action, std::string_view subject);

inline constexpr std::size_t kBufferBytes = 2 << 20;

// Small files travel between the loop and the workers in batches, since a hop costs more than such
// a file does. A file that fills a buffer is large, and travels alone.
class BatchSize {
 public:
  // False, and nothing is counted, if the file has to wait for the next batch.
  bool Add(uint64_t size);

 private:
  std::size_t files_ = 0;
  uint64_t bytes_ = 0;
};

// Room for `kBufferBytes`, which is used again when its last owner has let go: fresh memory costs
// far more than the bytes that pass through it. For the thread that calls the library.
using Buffer = std::shared_ptr<char[]>;
Buffer TakeBuffer();

// Has `count` coroutines call `work`, and waits for them. A plain thread calls it once.
void InCoroutines(unsigned count, const std::function<void()>& work);

// Moves `size` bytes, or fewer if `fill` gives less than it was asked for, through buffers: the
// next is filled while one is drained. Gives the count.
using Fill = std::function<std::size_t(uint64_t offset, std::span<char> room)>;
using Drain = std::function<void(uint64_t offset, std::string_view bytes, const Buffer& owner)>;
uint64_t Relay(uint64_t size, const Fill& fill, const Drain& drain);
