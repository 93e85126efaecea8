#include "platform/crc32c.h"

#include <array>
#include <cstring>

namespace Platform {
namespace {

constexpr uint32_t kReflectedPolynomial = 0x82F63B78;

constexpr std::array<uint32_t, 256> kTable = [] {
  std::array<uint32_t, 256> table{};
  for (uint32_t byte = 0; byte < table.size(); ++byte) {
    uint32_t crc = byte;
    for (int bit = 0; bit < 8; ++bit) crc = (crc >> 1) ^ (crc & 1 ? kReflectedPolynomial : 0);
    table[byte] = crc;
  }
  return table;
}();

#ifdef __x86_64__
[[gnu::target("sse4.2")]] uint32_t UpdateByInstruction(uint32_t crc,
                                                       std::span<const std::byte> bytes) {
  uint64_t wide = crc;
  for (uint64_t word; bytes.size() >= sizeof word; bytes = bytes.subspan(sizeof word)) {
    std::memcpy(&word, bytes.data(), sizeof word);
    wide = __builtin_ia32_crc32di(wide, word);
  }
  return UpdateCrc32cByTable(static_cast<uint32_t>(wide), bytes);
}
#endif

}  // namespace

uint32_t UpdateCrc32c(uint32_t crc, std::span<const std::byte> bytes) {
#ifdef __x86_64__
  if (__builtin_cpu_supports("sse4.2")) return UpdateByInstruction(crc, bytes);
#endif
  return UpdateCrc32cByTable(crc, bytes);
}

uint32_t UpdateCrc32cByTable(uint32_t crc, std::span<const std::byte> bytes) {
  for (const std::byte byte : bytes)
    crc = (crc >> 8) ^ kTable[(crc ^ static_cast<uint8_t>(byte)) & 0xFF];
  return crc;
}

}  // namespace Platform
