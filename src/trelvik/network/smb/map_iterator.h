#pragma once

#include "trelvik/core/threads/mutex.h"
#include "trelvik/network/smb/browser.h"
#include "trelvik/network/smb/records.h"

namespace LinuxEx {

// Walks over those records of a map that pass a filter, and takes the map's lock for each step.
template <typename Record>
class FilteredMapIterator final : public BaseBrowser::Iterator {
 public:
  using Filter = bool (*)(const Record&);

  // Starts at the first record or, given a name, at that one.
  FilteredMapIterator(Mutex& lock, RecordMap<Record>& records, Filter filter,
                      const Common::String* name)
      : lock_(lock), records_(records), filter_(filter) {
    const Common::LockGuard guard(lock_);
    position_ = name != nullptr ? records_.find(KeyOf(*name)) : records_.begin();
    SkipFiltered();
  }

  BaseHolder* GetHolder() const override {
    const Common::LockGuard guard(lock_);
    return position_ != records_.end() ? &position_->second : nullptr;
  }

  void Next() override {
    const Common::LockGuard guard(lock_);
    if (position_ != records_.end()) ++position_;
    SkipFiltered();
  }

 private:
  void SkipFiltered() {
    while (position_ != records_.end() && !filter_(position_->second)) ++position_;
  }

  Mutex& lock_;
  RecordMap<Record>& records_;
  const Filter filter_;
  typename RecordMap<Record>::iterator position_;
};

// All records, from the first or from the one with that name on.
template <typename Record>
BaseBrowser::IteratorPtr MapIterator(Mutex& lock, RecordMap<Record>& records,
                                     const Common::String* name = nullptr) {
  const auto no_filter = [](const Record&) { return true; };
  return std::make_unique<FilteredMapIterator<Record>>(lock, records, no_filter, name);
}

inline BaseBrowser::IteratorPtr CheckedSharesIterator(Mutex& lock, HostInfo& host) {
  const auto is_checked = [](const ShareInfo& share) { return share.Checked; };
  return std::make_unique<FilteredMapIterator<ShareInfo>>(lock, host.Shares, is_checked, nullptr);
}

}  // namespace LinuxEx
