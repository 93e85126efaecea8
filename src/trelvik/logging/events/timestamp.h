// The time at the start of a line.
#pragma once

#include <array>
#include <chrono>
#include <optional>
#include <string_view>

namespace Logging {

using EventTime = std::chrono::sys_time<std::chrono::milliseconds>;

EventTime EventTimeNow();

// One local time in both of its written forms.
class Timestamp {
 public:
  explicit Timestamp(EventTime time);

  // Accepts exactly the plain form. The zone is the one of now.
  static std::optional<Timestamp> Parse(std::string_view text);

  // "2024-03-05 14:07:09:042 "
  std::string_view Plain() const { return {plain_.data(), plain_.size()}; }
  // "2024-03-05T14:07:09:042+05:30 "
  std::string_view WithZone() const { return {with_zone_.data(), with_zone_.size()}; }

 private:
  Timestamp() = default;
  void AddZone(long seconds_east);

  std::array<char, 24> plain_{};
  std::array<char, 30> with_zone_{};
};

}  // namespace Logging
