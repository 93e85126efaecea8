#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <utility>

#include "trelvik/file/dir.h"

// One watched directory. It is shared by the directory object that asked for the watch and, during
// a call of its listener, by the object that the listener gets; the watch ends with the last of
// them.
//
// One thread serves the whole process. It looks at the modification time of one directory after the
// other, at each about once a second while there are few. Its first look only learns the time.
// Thread-safe.
class NotificationEntry : public std::enable_shared_from_this<NotificationEntry> {
 public:
  // Null when the thread cannot be started.
  static std::shared_ptr<NotificationEntry> Make(std::string path);

  explicit NotificationEntry(std::string path) : path_(std::move(path)) {}
  ~NotificationEntry();

  // Takes a reference to `listener`, which replaces the one before, and resumes.
  void SetListener(i_dir::notification& listener);

  // Watches again after a change was reported.
  void Resume();

 private:
  class Watcher;

  // Seconds and nanoseconds; none while the directory cannot be reached.
  using Time = std::optional<std::pair<int64_t, int64_t>>;
  static Time ModificationTimeOf(const std::string& path);

  // Whether the time differs from the one seen last. Only the thread calls it.
  bool HasChanged(const Time& time);

  const std::string path_;
  std::shared_ptr<i_dir::notification> listener_;  // guarded by the watcher's mutex
  bool looked_ = false;
  Time last_time_;
};
