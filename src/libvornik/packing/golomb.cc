#include "libvornik/packing/golomb.h"

#include <algorithm>
#include <bit>
#include <utility>

#include "libkiv_io/bug.h"
#include "libvornik/base/big_endian.h"

namespace {

// From this quotient on it is written as a number, not as that many ones.
constexpr uint32_t kLongForm = 8;
constexpr uint32_t kShortestCode = 9;

void write_word(golomb_encoder& encoder) {
  encoder.bytes.resize(encoder.bytes.size() + 8);
  store_be64(&*(encoder.bytes.end() - 8), std::exchange(encoder.accumulator, 0));
  encoder.free_bits = 64;
}

// Up to 32 of them.
void write_bits(golomb_encoder& encoder, uint32_t count, uint64_t bits) {
  if (count > encoder.free_bits) {
    count -= encoder.free_bits;
    encoder.accumulator |= bits >> count;
    write_word(encoder);
  }
  encoder.free_bits -= count;
  encoder.accumulator |= bits << encoder.free_bits;
}

// At least the next 57 bits, at the top; zeros behind the end. Words that are stored big-endian are
// one stream of bytes, so any byte will do to start at.
uint64_t peek(const golomb_decoder& decoder) {
  const uint64_t byte = decoder.bit / 8;
  const uint64_t size = decoder.bytes.size();
  if (byte + 8 <= size) return load_be64(&decoder.bytes[byte]) << decoder.bit % 8;
  if (byte >= size) return 0;
  return load_be64(&decoder.bytes[size - 8]) << (decoder.bit - 8 * (size - 8));
}

uint64_t read_bits(golomb_decoder& decoder, uint32_t count) {
  const uint64_t bits = peek(decoder) >> (64 - count);
  decoder.bit += count;
  return bits;
}

uint64_t decode_long_form(golomb_decoder& decoder) {
  decoder.damaged |= read_bits(decoder, kLongForm + 1) & 1;
  uint64_t value = 0;
  // The bytes of the quotient, and the remainder as the last.
  for (uint64_t bytes = read_bits(decoder, 3) + 2; bytes != 0; --bytes) {
    value = value << 8 | read_bits(decoder, 8);
  }
  return value;
}

inline uint64_t decode(golomb_decoder& decoder) {
  const uint64_t bits = peek(decoder);
  const uint64_t quotient = std::countl_one(bits);
  if (quotient >= kLongForm) return decode_long_form(decoder);
  decoder.bit += quotient + kShortestCode;
  return quotient << 8 | (bits >> (64 - kShortestCode - quotient) & 0xFF);
}

}  // namespace

void golomb_init_encode_ctx(golomb_encoder& encoder) {
  encoder = {};
  encoder.bytes.reserve(0x20000);
}

void golomb_encode_mod256(golomb_encoder& encoder, uint64_t value) {
  const uint64_t quotient = value >> 8;
  const auto ones = static_cast<uint32_t>(std::min<uint64_t>(quotient, kLongForm));
  write_bits(encoder, ones + 1, (2u << ones) - 2);
  if (ones == kLongForm) {
    const auto width = std::bit_ceil(static_cast<uint32_t>(std::bit_width(quotient) + 7) / 8);
    write_bits(encoder, 3, width - 1);
    for (uint32_t byte = width; byte-- != 0;) write_bits(encoder, 8, quotient >> 8 * byte & 0xFF);
  }
  write_bits(encoder, 8, value & 0xFF);
}

void golomb_fini_encode_ctx(golomb_encoder& encoder) {
  if (encoder.free_bits != 64) write_word(encoder);
  encoder.bytes.shrink_to_fit();
}

void golomb_init_decode_ctx(golomb_decoder& decoder, std::span<const uint8_t> bytes) {
  KIV_ASSERT(bytes.size() % 8 == 0);
  decoder = {.bytes = bytes};
}

uint64_t golomb_decode_mod256(golomb_decoder& decoder) {
  const uint64_t value = decode(decoder);
  decoder.damaged |= decoder.bit > 8 * decoder.bytes.size();
  return value;
}

bool golomb_find_mod256(golomb_decoder& decoder, uint64_t start, uint64_t target,
                        uint32_t max_count) {
  for (; max_count != 0 && start < target; --max_count) start += decode(decoder);
  decoder.damaged |= decoder.bit > 8 * decoder.bytes.size();
  return start == target;
}

std::unique_ptr<golomb_index> golomb_index_create(std::vector<uint8_t> bytes, uint64_t count,
                                                  uint32_t step) {
  if (bytes.size() % 8 != 0 || count > 8 * bytes.size() / kShortestCode) return nullptr;
  auto index = std::make_unique<golomb_index>(golomb_index{std::move(bytes), count, step, {}});
  index->entries.reserve((count + step - 1) / step);
  golomb_decoder decoder;
  golomb_init_decode_ctx(decoder, index->bytes);
  uint64_t sum = 0;
  for (uint64_t left = count; left != 0;) {
    index->entries.push_back({sum, decoder.bit});
    for (uint32_t i = 0; i < step && left != 0; ++i, --left) {
      if (__builtin_add_overflow(sum, golomb_decode_mod256(decoder), &sum)) return nullptr;
    }
  }
  return decoder.damaged ? nullptr : std::move(index);
}

bool golomb_index_find_mod256(const golomb_index& index, uint64_t value) {
  if (index.entries.empty()) return false;
  golomb_decoder decoder{.bytes = index.bytes};
  // Every other base is a member; the first is only where the sum starts.
  if (value == 0) return golomb_decode_mod256(decoder) == 0;

  const auto behind = std::partition_point(index.entries.begin(), index.entries.end(),
                                           [&](const auto& entry) { return entry.base <= value; });
  const uint64_t number = behind - 1 - index.entries.begin();
  const uint64_t count = std::min<uint64_t>(index.step, index.count - number * index.step);
  decoder.bit = index.entries[number].bit;
  return golomb_find_mod256(decoder, index.entries[number].base, value,
                            static_cast<uint32_t>(count));
}
