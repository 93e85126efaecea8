#pragma once

#include <cstddef>

#include "trelvik/core/non_copyable.h"

namespace Common {

// Overwrites memory with zeros in a way that the optimiser may not drop.
void WipeBytes(void* bytes, size_t size) noexcept;

// Wipes and empties a string or a vector of bytes, including what an earlier, longer value left in
// its buffer. Buffers that it has outgrown are beyond reach: reserve before appending a secret.
template <typename Container>
void Wipe(Container& secret) noexcept {
  secret.resize(secret.capacity());
  WipeBytes(secret.data(), secret.size() * sizeof(*secret.data()));
  secret.clear();
}

// Wipes a string or a vector of bytes when the scope ends, however it ends:
//
//   std::string password = ConvertToUtf8(credentials.Password);
//   const Common::WipeOnExit wipe(password);
template <typename Container>
class [[nodiscard]] WipeOnExit : NonCopyable {
 public:
  explicit WipeOnExit(Container& secret) : secret_(secret) {}
  ~WipeOnExit() { Wipe(secret_); }

 private:
  Container& secret_;
};

}  // namespace Common
