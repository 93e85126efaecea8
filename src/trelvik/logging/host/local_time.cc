#include "trelvik/logging/host/local_time.h"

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

bool IsToday(std::time_t time) {
  const std::tm then = ToLocalTime(time);
  const std::tm now = ToLocalTime(std::time(nullptr));
  return then.tm_year == now.tm_year && then.tm_yday == now.tm_yday;
}

}  // namespace Logging
