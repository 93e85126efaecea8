// What an outsider does with a notary's proof. It shares no code with the library.
#pragma once

#include <openssl/sha.h>

#include <algorithm>
#include <cstdint>
#include <vector>

// The root that a leaf's hash and its siblings lead to.
inline std::vector<uint8_t> Fold(std::vector<uint8_t> hash,
                                 const std::vector<std::vector<uint8_t>>& siblings) {
  for (const std::vector<uint8_t>& sibling : siblings) {
    std::vector<uint8_t> both = std::min(hash, sibling);
    const std::vector<uint8_t>& larger = std::max(hash, sibling);
    both.insert(both.end(), larger.begin(), larger.end());
    SHA256(both.data(), both.size(), hash.data());
  }
  return hash;
}
