// What the gateway tells about a file.
#pragma once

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

// The meaning of an entry's two numbers is the gateway's.
struct orvel_snapshots {
  struct entry {
    uint64_t first = 0;
    uint64_t second = 0;
  };
  uint32_t lifetime_hr = 0;  // 0: the file has snapshots switched off.
  std::vector<entry> entries;
};
