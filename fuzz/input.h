// Takes an input apart, for the fuzzers that build something from it.
#pragma once

#include <algorithm>
#include <cstdint>
#include <span>
#include <vector>

class FuzzInput {
 public:
  explicit FuzzInput(std::span<const uint8_t> bytes) : bytes_(bytes) {}

  bool Empty() const { return bytes_.empty(); }

  // One of `low` to `high`; `low` once the input has ended.
  template <typename Number>
  Number Pick(Number low, Number high) {
    const uint64_t choices = uint64_t(high) - uint64_t(low) + 1;
    uint64_t number = 0;
    for (uint64_t rest = choices - 1; rest != 0 && !Empty(); rest >>= 8) {
      number = number << 8 | bytes_.front();
      bytes_ = bytes_.subspan(1);
    }
    return static_cast<Number>(uint64_t(low) + number % choices);
  }
  bool Coin() { return Pick(0, 1) != 0; }

  // The next bytes: as many as there are, up to `most`.
  std::vector<uint8_t> Take(size_t most = SIZE_MAX) {
    const auto taken = bytes_.first(std::min(most, bytes_.size()));
    bytes_ = bytes_.subspan(taken.size());
    return {taken.begin(), taken.end()};
  }

 private:
  std::span<const uint8_t> bytes_;
};
