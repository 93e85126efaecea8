// Sets of numbers, stored as the Golomb-Rice codes of their gaps with a remainder of eight bits.
#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <vector>

struct golomb_encoder {
  std::vector<uint8_t> bytes;  // Whole words of 8.
  uint64_t accumulator = 0;
  uint32_t free_bits = 64;
};

void golomb_init_encode_ctx(golomb_encoder& encoder);
void golomb_encode_mod256(golomb_encoder& encoder, uint64_t value);
// Writes out the last word, filled up with zeros.
void golomb_fini_encode_ctx(golomb_encoder& encoder);
inline void golomb_ctx_free(golomb_encoder& encoder) { encoder = {}; }

struct golomb_decoder {
  std::span<const uint8_t> bytes;
  uint64_t bit = 0;
  bool damaged = false;  // A code was none, or ran past the end; the values mean nothing then.
};

// The size must be a multiple of 8.
void golomb_init_decode_ctx(golomb_decoder& decoder, std::span<const uint8_t> bytes);
inline void golomb_fini_decode_ctx(golomb_decoder& decoder) { decoder = {}; }
uint64_t golomb_decode_mod256(golomb_decoder& decoder);
// Adds up to `max_count` gaps to `start` while the sum is below `target`; true if it is met.
bool golomb_find_mod256(golomb_decoder& decoder, uint64_t start, uint64_t target,
                        uint32_t max_count);

// A coded set, with a place to start decoding at for every `step` values.
struct golomb_index {
  struct entry {
    uint64_t base;  // The value before the entry's first.
    uint64_t bit;
  };

  std::vector<uint8_t> bytes;
  uint64_t count = 0;
  uint32_t step = 0;
  std::vector<entry> entries;
};

// Null unless the bytes hold `count` gaps whose sum has 64 bits.
std::unique_ptr<golomb_index> golomb_index_create(std::vector<uint8_t> bytes, uint64_t count,
                                                  uint32_t step);
inline void golomb_index_free(std::unique_ptr<golomb_index>& index) { index.reset(); }
bool golomb_index_find_mod256(const golomb_index& index, uint64_t value);
