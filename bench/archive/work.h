// Failing, and doing several things at once. On a plain thread they are done one after the other.
#pragma once

#include <cstddef>
#include <cstdint>
#include <functional>
#include <memory>
#include <span>
#include <string_view>

// Ends the program at once with status 1. To the archive that is a crash: it stays at its last
// commit.
[[noreturn]] void Fail(std::string_view action, std::string_view subject, std::string_view cause);

// Hands on a result of the library, unless it is a failure.
int Check(int result, std::string_view action, std::string_view subject);

// Small files travel between the loop and the workers in batches, since a hop costs more than such
// a file does. A file of `kBytes` or more is large, and travels alone.
class BatchSize {
 public:
  static constexpr std::size_t kBytes = 1 << 20;

  // False, and nothing is counted, if the file has to wait for the next batch.
  bool Add(uint64_t size);

 private:
  std::size_t files_ = 0;
  uint64_t bytes_ = 0;
};

// Memory that costs nothing until it is used.
class Buffer {
 public:
  explicit Buffer(std::size_t size) : bytes_(new char[size]), size_(size) {}

  std::span<char> Span() const { return {bytes_.get(), size_}; }

 private:
  std::unique_ptr<char[]> bytes_;
  std::size_t size_;
};

// Has `count` coroutines call `work`, and waits for them. A plain thread calls it once.
void InCoroutines(unsigned count, const std::function<void()>& work);

// Moves `size` bytes, or fewer if `fill` gives less than it was asked for, through the two halves
// of `buffer`: one is filled while the other is drained. Gives the count.
uint64_t Relay(uint64_t size, std::span<char> buffer,
               const std::function<std::size_t(uint64_t offset, std::span<char>)>& fill,
               const std::function<void(uint64_t offset, std::string_view)>& drain);
