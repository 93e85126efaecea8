// Bytes to store: the same for the same arguments, and a longer one begins like a shorter.
#pragma once

#include <cstdint>
#include <cstring>
#include <string>

#include "libkiv_io/random.h"

// Does not compress.
inline std::string Noise(std::size_t size, uint64_t seed = 1) {
  kiv_rng generator{seed};
  std::string bytes(size + sizeof(uint64_t), '\0');
  for (std::size_t at = 0; at < size; at += sizeof(uint64_t)) {
    const uint64_t number = kiv_random(generator);
    std::memcpy(&bytes[at], &number, sizeof number);
  }
  bytes.resize(size);
  return bytes;
}

// Compresses well, and no line comes twice. Each holds "of the text".
inline std::string Text(std::size_t size, uint64_t seed = 1) {
  const std::string ending = " of the text " + std::to_string(seed) + '\n';
  std::string text;
  while (text.size() < size) text += "line " + std::to_string(text.size()) + ending;
  text.resize(size);
  return text;
}
