#pragma once

#include <cstdint>
#include <cstdlib>
#include <iterator>
#include <random>

// The choices of a random test: the same in every run, unless TRELVIK_SEED gives others.
class Dice {
 public:
  static uint64_t Seed() {
    const char* seed = std::getenv("TRELVIK_SEED");
    return seed != nullptr ? std::atoi(seed) : 1;
  }

  uint64_t Below(uint64_t end) { return random_() % end; }
  bool OneIn(uint64_t count) { return Below(count) == 0; }
  // Of a container that is not empty.
  auto AnyOf(auto& container) {
    return std::next(std::begin(container), Below(std::size(container)));
  }

 private:
  std::mt19937_64 random_{Seed()};
};
