// What the gateway tells about a file.
#pragma once

#include <array>
#include <cstdint>
#include <vector>

enum class orvel_file_type : uint8_t { kNone = 0, kDirectory = 1, kRegular = 2 };

struct orvel_file_info {
  orvel_file_type type = orvel_file_type::kNone;  // Not every gateway tells it.
  bool deleted = false;
  uint64_t mtime_ns = 0;
  uint64_t size = 0;
  uint64_t ondisk_size = 0;
};

// All that a gateway of version 2 tells about a file. The meaning of the arrays is the gateway's.
struct orvel_file_stat {
  static constexpr uint8_t kPulled = 1;
  static constexpr uint8_t kDeleted = 8;

  uint8_t flags = 0;
  uint64_t lso = 0;  // The last sync offset: the size.
  uint64_t mtime_ns = 0;
  std::array<uint64_t, 2> l{};
  std::array<uint64_t, 3> pull{};
  std::array<uint64_t, 3> op{};
  std::array<uint64_t, 2> rp{};
  std::array<uint64_t, 4> unknown{};
};

// The meaning of an entry's two numbers is the gateway's.
struct orvel_snapshots {
  struct entry {
    uint64_t first = 0;
    uint64_t second = 0;
  };
  uint32_t lifetime_hr = 0;  // 0: the file has snapshots switched off.
  std::vector<entry> entries;
};
