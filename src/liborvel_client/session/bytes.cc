#include "liborvel_client/session/bytes.h"

#include <openssl/crypto.h>

#include <algorithm>
#include <utility>

#include "libkiv_io/recycled_memory.h"

namespace {

constexpr size_t kMaxSmallSize = 32 << 10;

}  // namespace

msr_bytes msr_alloc_bytes(size_t size) {
  if (size == 0) return {};
  if (size > kMaxSmallSize) return alloc_aligned_shbuf(size);
  const auto wipe_and_free = [size](char* memory) {
    OPENSSL_cleanse(memory, size);
    delete[] memory;
  };
  char* memory = new char[size];
  return {std::shared_ptr<void>(memory, wipe_and_free), {memory, size}};
}

msr_bytes msr_copy_bytes(std::string_view bytes) {
  msr_bytes copy = msr_alloc_bytes(bytes.size());
  std::ranges::copy(bytes, copy.data());
  return copy;
}

msr_bytes alloc_aligned_shbuf(size_t size) {
  std::shared_ptr<std::byte[]> memory = kiv_recycled_alloc(size);
  char* start = reinterpret_cast<char*>(memory.get());
  return {std::move(memory), {start, size}};
}
