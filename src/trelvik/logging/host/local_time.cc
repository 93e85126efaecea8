#include "trelvik/logging/host/local_time.h"

#include <chrono>

namespace Logging {

std::tm ToLocalTime(std::time_t time) {
  std::tm local{};
  localtime_r(&time, &local);
  return local;
}

std::string FormatTime(const char* format, const std::tm& time) {
  char text[64];
  return std::string(text, std::strftime(text, sizeof text, format, &time));
}

std::string FormatLocalTime(const char* format, std::time_t time) {
  return FormatTime(format, ToLocalTime(time));
}

std::time_t CurrentTime() {
  return std::chrono::system_clock::to_time_t(std::chrono::system_clock::now());
}

int CompareDays(std::time_t first, std::time_t second) {
  const std::tm one = ToLocalTime(first);
  const std::tm other = ToLocalTime(second);
  return one.tm_year != other.tm_year ? one.tm_year - other.tm_year : one.tm_yday - other.tm_yday;
}

}  // namespace Logging
