// The three ordered stores behind one interface. Any failure ends the program.
#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>

inline constexpr size_t kKeySize = 8;
inline constexpr size_t kValueSize = 32;

class Store {
 public:
  virtual ~Store() = default;

  virtual void Put(std::string_view key, std::string_view value) = 0;
  // From now on each insertion waits for the merges that it starts. They would end at other times
  // in each run, and so leave other levels.
  virtual void WaitForMerges() {}
  // Makes all that was put durable.
  virtual void Flush() = 0;
  // Empty for an absent key; valid until the next call.
  virtual std::string_view Get(std::string_view key) = 0;
  // Reads everything in order, and gives the sum of the first bytes of the values.
  virtual uint64_t Scan() = 0;
};

// Each makes a new store in the folder. Ours needs a coroutine, from start to end.
std::unique_ptr<Store> OpenTree(const std::string& folder, uint64_t cache_size);
std::unique_ptr<Store> OpenLevelDb(const std::string& folder, uint64_t cache_size);
std::unique_ptr<Store> OpenRocksDb(const std::string& folder, uint64_t cache_size);

void Require(bool condition, const char* what);
