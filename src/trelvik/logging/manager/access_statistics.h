#pragma once

#include <cstdint>
#include <map>
#include <mutex>
#include <string>
#include <string_view>

namespace Logging {

using AccessMap = std::map<std::string, uint32_t, std::less<>>;

// Which channel names were used, existing or not, and how many events each was sent. Other
// processes can make up names, so overlong ones and those beyond a few thousand are not kept.
// Any thread may use it.
class AccessStatistics {
 public:
  void Mention(std::string_view name) { Add(name, 0); }
  void CountEvent(std::string_view name) { Add(name, 1); }

  AccessMap Get() const {
    const std::lock_guard lock(mutex_);
    return counts_;
  }

 private:
  static constexpr size_t kMaxNames = 4096;
  static constexpr size_t kMaxNameLength = 1024;

  void Add(std::string_view name, uint32_t events) {
    const std::lock_guard lock(mutex_);
    if (const auto known = counts_.find(name); known != counts_.end()) {
      known->second += events;
    } else if (counts_.size() < kMaxNames && name.size() <= kMaxNameLength) {
      counts_.emplace(name, events);
    }
  }

  mutable std::mutex mutex_;
  AccessMap counts_;
};

}  // namespace Logging
