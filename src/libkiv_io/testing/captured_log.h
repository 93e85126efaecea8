#pragma once

#include <mutex>
#include <string>
#include <vector>

#include "libkiv_io/log.h"

// Takes the runtime's log while it lives.
class CapturedLog {
 public:
  CapturedLog() {
    kiv_set_log_handler([this](int, std::string_view line) {
      const std::lock_guard lock(mutex_);
      lines_.emplace_back(line);
    });
  }
  ~CapturedLog() { kiv_set_log_handler(nullptr); }

  std::vector<std::string> Lines() const {
    const std::lock_guard lock(mutex_);
    return lines_;
  }

 private:
  mutable std::mutex mutex_;
  std::vector<std::string> lines_;
};
