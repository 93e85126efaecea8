// Locks that are named by a key and exist only while somebody holds them or waits for them.
#pragma once

#include <array>
#include <cstdint>
#include <string>
#include <string_view>

#include "libkiv_io/waits.h"

class ar_lock;

class ar_lock_table {
 private:
  friend class ar_lock;

  // Holders and waiters by the hash of their key, each chain in the order of arrival.
  std::array<ar_lock*, 64> chains_{};
};

// The exclusive hold of a key, from construction (which waits, fairly, and never fails) to the end
// of the scope or `ar_unlock`. It copies the key. Not recursive.
class ar_lock {
 public:
  ar_lock(ar_lock_table& table, std::string_view key);
  ar_lock(ar_lock_table& table, uint64_t id);
  ar_lock(const ar_lock&) = delete;
  ar_lock& operator=(const ar_lock&) = delete;
  ~ar_lock() { release(); }

  friend void ar_unlock(ar_lock& lock) { lock.release(); }

 private:
  void release();

  const std::string key_;
  ar_lock** chain_;  // Null once released.
  ar_lock* next_ = nullptr;
  kiv_co_event turn_;
};

struct ar_named_locks {
  ar_lock_table names;     // By an item's name.
  ar_lock_table links;     // By data id.
  ar_lock_table data;      // By data id.
  ar_lock_table segments;  // By segment id.
};
