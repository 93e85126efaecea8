#include "work.h"

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <string>
#include <vector>

#include "libkiv_io/coroutine.h"
#include "libvornik/error.h"

namespace {

constexpr std::size_t kBatchFiles = 128;

// On a plain thread it has ended when this returns.
kiv_co_ref Start(const std::function<void()>& work) {
  if (!kiv_in_coroutine()) {
    work();
    return {};
  }
  return kiv_co_create(nullptr, [work] {
    work();
    return 0;
  });
}

}  // namespace

void Fail(std::string_view action, std::string_view subject, std::string_view cause) {
  std::string line = "archive_bench: cannot ";
  line.append(action).append(" ").append(subject).append(": ").append(cause).append("\n");
  std::fputs(line.c_str(), stderr);
  std::_Exit(EXIT_FAILURE);
}

int Check(int result, std::string_view action, std::string_view subject) {
  if (result < 0) Fail(action, subject, ar_strerror(result));
  return result;
}

bool BatchSize::Add(uint64_t size) {
  if (files_ == kBatchFiles || (files_ > 0 && bytes_ + size >= kBytes)) return false;
  ++files_;
  bytes_ += size;
  return true;
}

void InCoroutines(unsigned count, const std::function<void()>& work) {
  std::vector<kiv_co_ref> coroutines(kiv_in_coroutine() ? count : 1);
  for (kiv_co_ref& coroutine : coroutines) coroutine = Start(work);
  for (const kiv_co_ref& coroutine : coroutines) {
    if (coroutine) kiv_co_join(coroutine);
  }
}

uint64_t Relay(uint64_t size, std::span<char> buffer,
               const std::function<std::size_t(uint64_t, std::span<char>)>& fill,
               const std::function<void(uint64_t, std::string_view)>& drain) {
  std::span<char> half = buffer.first(buffer.size() / 2);
  std::span<char> other_half = buffer.last(half.size());
  kiv_co_ref draining;
  uint64_t offset = 0;
  while (offset < size) {
    const std::span<char> room = half.first(std::min<uint64_t>(half.size(), size - offset));
    const std::string_view bytes(room.data(), fill(offset, room));
    if (draining) kiv_co_join(draining);
    draining = Start([&drain, offset, bytes] { drain(offset, bytes); });
    offset += bytes.size();
    if (bytes.size() < room.size()) break;
    std::swap(half, other_half);
  }
  if (draining) kiv_co_join(draining);
  return offset;
}
