#pragma once

#include <ctime>
#include <string>

namespace Logging {

std::tm ToLocalTime(std::time_t time);

// In a strftime format that yields fewer than 64 characters.
std::string FormatTime(const char* format, const std::tm& time);
std::string FormatLocalTime(const char* format, std::time_t time);

// Whether the local calendar shows the same date as now.
bool IsToday(std::time_t time);

}  // namespace Logging
