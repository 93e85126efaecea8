#include "work.h"

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <string>
#include <vector>

#include "libkiv_io/coroutine.h"
#include "libvornik/error.h"

namespace {

constexpr std::size_t kBatchFiles = 256;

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

void Complain(std::string_view action, std::string_view subject, std::string_view cause) {
  std::string line = "archive_bench: cannot ";
  line.append(action).append(" ").append(subject).append(": ").append(cause).append("\n");
  std::fputs(line.c_str(), stderr);
}

void Fail(std::string_view action, std::string_view subject, std::string_view cause) {
  Complain(action, subject, cause);
  std::_Exit(EXIT_FAILURE);
}

int Check(int result, std::string_view action, std::string_view subject) {
  if (result < 0) Fail(action, subject, ar_strerror(result));
  return result;
}

bool BatchSize::Add(uint64_t size) {
  if (files_ == kBatchFiles || (files_ > 0 && bytes_ + size >= kBufferBytes)) return false;
  ++files_;
  bytes_ += size;
  return true;
}

Buffer TakeBuffer() {
  static std::vector<std::unique_ptr<char[]>> idle;
  if (idle.empty()) idle.emplace_back(new char[kBufferBytes]);
  Buffer buffer(idle.back().release(), [](char* bytes) { idle.emplace_back(bytes); });
  idle.pop_back();
  return buffer;
}

void InCoroutines(unsigned count, const std::function<void()>& work) {
  std::vector<kiv_co_ref> coroutines(kiv_in_coroutine() ? count : 1);
  for (kiv_co_ref& coroutine : coroutines) coroutine = Start(work);
  for (const kiv_co_ref& coroutine : coroutines) {
    if (coroutine) kiv_co_join(coroutine);
  }
}

uint64_t Relay(uint64_t size, const Fill& fill, const Drain& drain) {
  kiv_co_ref draining;
  uint64_t offset = 0;
  while (offset < size) {
    const Buffer buffer = TakeBuffer();
    const std::span<char> room(buffer.get(), std::min<uint64_t>(kBufferBytes, size - offset));
    const std::string_view bytes(room.data(), fill(offset, room));
    if (draining) kiv_co_join(draining);
    draining = Start([&drain, offset, bytes, buffer] { drain(offset, bytes, buffer); });
    offset += bytes.size();
    if (bytes.size() < room.size()) break;
  }
  if (draining) kiv_co_join(draining);
  return offset;
}
